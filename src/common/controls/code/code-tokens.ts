/** A piece of a code block: a text, or a scope that the language's grammar named, with what stands inside it. */
export type CodeToken = string | CodeScope;

interface CodeScope {
  readonly scope: string;
  readonly tokens: readonly CodeToken[];
}

interface OpenScope extends CodeScope {
  readonly tokens: CodeToken[];
}

/** How deep scopes may nest: a stranger's message must not nest them until drawing runs out of stack. */
export const DEEPEST_SCOPE = 100;

/** How many scopes of one block are told apart. Tens of thousands would freeze the page while it draws them. */
export const MOST_SCOPES = 5000;

/**
 * The tree that the highlighter writes a reading into; its method names are the highlighter's. Scopes below the deepest
 * level, or beyond the greatest number, are not kept: their text joins the innermost one that is.
 */
export class CodeTokenTree {
  readonly #root: OpenScope = { scope: "", tokens: [] };
  /** The open scopes, the root first. A scope that was not kept stands here as the one that took its place. */
  readonly #open: OpenScope[] = [this.#root];
  #depth = 0;
  #count = 0;

  get tokens(): readonly CodeToken[] {
    return this.#root.tokens;
  }

  openNode(scope: string): void {
    const innermost = this.#innermost;
    if (this.#open.length > DEEPEST_SCOPE || this.#count >= MOST_SCOPES) {
      this.#open.push(innermost);
      return;
    }
    this.#count += 1;
    const opened: OpenScope = { scope, tokens: [] };
    innermost.tokens.push(opened);
    this.#open.push(opened);
    this.#depth = Math.max(this.#depth, this.#open.length - 1);
  }

  closeNode(): void {
    if (this.#open.length > 1) this.#open.pop();
  }

  startScope(scope: string): void {
    this.openNode(scope);
  }

  endScope(): void {
    this.closeNode();
  }

  /** The highlighter hands plain code over bit by bit: bits that follow one another are kept as one text. */
  addText(text: string): void {
    const { tokens } = this.#innermost;
    const last = tokens.at(-1);
    if (typeof last === "string") tokens[tokens.length - 1] = last + text;
    else if (text) tokens.push(text);
  }

  /** Takes in what another language's grammar read of a stretch of this text, as a script inside markup. */
  __addSublanguage(other: unknown): void {
    if (!(other instanceof CodeTokenTree)) return;
    const level = Math.min(this.#open.length - 1, DEEPEST_SCOPE);
    const isWhole = this.#count + other.#count <= MOST_SCOPES;
    const room = isWhole ? DEEPEST_SCOPE - level : 0;
    if (isWhole) this.#count += other.#count;
    for (const token of other.#depth > room ? flattenedBelow(other.tokens, room) : other.tokens) {
      if (typeof token === "string") this.addText(token);
      else this.#innermost.tokens.push(token);
    }
    this.#depth = Math.max(this.#depth, level + Math.min(other.#depth, room));
  }

  toHTML(): string {
    return "";
  }

  finalize(): void {}

  get #innermost(): OpenScope {
    return this.#open.at(-1) ?? this.#root;
  }
}

/** The tokens with at most so many levels of scopes; the text of deeper ones joins the scope round them. */
function flattenedBelow(tokens: readonly CodeToken[], levels: number): CodeToken[] {
  return tokens.flatMap((token): readonly CodeToken[] => {
    if (typeof token === "string") return [token];
    const inner = flattenedBelow(token.tokens, Math.max(0, levels - 1));
    return levels > 0 ? [{ scope: token.scope, tokens: inner }] : inner;
  });
}

/** Moves the colon that ends a key out of the key's scope, so that only the key takes the key's colour. */
export function keyColonsApart(tokens: readonly CodeToken[]): readonly CodeToken[] {
  return tokens.flatMap((token): readonly CodeToken[] => {
    if (typeof token === "string") return [token];
    const inner = keyColonsApart(token.tokens);
    const last = inner.at(-1);
    if (token.scope !== "attr" || typeof last !== "string" || !last.endsWith(":")) {
      return [{ scope: token.scope, tokens: inner }];
    }
    const key = last.slice(0, -1);
    return [{ scope: token.scope, tokens: [...inner.slice(0, -1), ...(key ? [key] : [])] }, ":"];
  });
}
