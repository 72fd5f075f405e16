/** The place into which a page installs its look sheet. */
export interface SheetSlot {
  install(css: string): void;
}

/** One constructed style sheet, adopted after those that the document has by then, so that it wins over them. */
export class AdoptedSheetSlot implements SheetSlot {
  readonly #document: Document;
  readonly #sheet: CSSStyleSheet;
  #isAdopted = false;

  constructor(document: Document, sheet: CSSStyleSheet) {
    this.#document = document;
    this.#sheet = sheet;
  }

  install(css: string): void {
    this.#sheet.replaceSync(css);
    if (this.#isAdopted) return;
    this.#isAdopted = true;
    this.#document.adoptedStyleSheets.push(this.#sheet);
  }
}
