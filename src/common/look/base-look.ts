/** The fonts, the design tokens and the base rules of every page. A page imports this module before its own styles. */
import "./base.css";
import { tokenSheet } from "../../shared/look/token-sheet.ts";

const sheet = new CSSStyleSheet();
sheet.replaceSync(tokenSheet);
document.adoptedStyleSheets.push(sheet);
