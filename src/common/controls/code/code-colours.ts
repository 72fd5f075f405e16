/** The colours of code, each a token of the theme. */
type CodeColour =
  "Addition" | "Attribute" | "Comment" | "Deletion" | "Keyword" | "Literal" | "Meta" | "String" | "Title" | "Type";

const COLOURED_SCOPES: Readonly<Record<CodeColour, readonly string[]>> = {
  Addition: ["addition"],
  Attribute: [
    "attr",
    "attribute",
    "property",
    "selector-attr",
    "selector-class",
    "selector-id",
    "selector-pseudo",
    "template-variable",
    "variable",
  ],
  Comment: ["comment", "quote"],
  Deletion: ["deletion"],
  Keyword: ["doctag", "keyword", "selector-tag"],
  Literal: ["literal", "number", "symbol"],
  Meta: ["bullet", "meta", "tag"],
  String: ["char", "link", "regexp", "string"],
  Title: ["name", "section", "title"],
  Type: ["built_in", "type"],
};

const SCOPE_COLOURS = new Map(
  Object.entries(COLOURED_SCOPES).flatMap(([colour, scopes]) => scopes.map((scope) => [scope, colour as CodeColour])),
);

/** The colour of a grammar's scope, if it has one. A dotted name is a sub-kind and takes the colour of its kind. */
export function codeColourOf(scope: string): CodeColour | undefined {
  return SCOPE_COLOURS.get(scope.split(".", 1)[0] ?? scope);
}
