import type { NameColouring } from "../room-drawing.ts";

interface PersonNameProps {
  readonly name: string;
  readonly paletteIndex: number;
  readonly colouring: NameColouring;
  readonly className?: string | undefined;
}

/** A person's name, in the colour of their face or in the colour of headings. */
export function PersonName({ name, paletteIndex, colouring, className }: PersonNameProps) {
  const isHeading = colouring === "Heading";
  return (
    <span
      data-colour={isHeading ? "Heading" : `Name${paletteIndex}`}
      style={{ color: isHeading ? "var(--brush-heading)" : `var(--brush-name${paletteIndex})` }}
      className={className}
    >
      {name}
    </span>
  );
}
