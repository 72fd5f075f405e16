interface FindButtonProps {
  readonly onOpen: () => void;
}

/** Stands in for the button that opens the quick switcher. */
export function FindButton(_: FindButtonProps) {
  return null;
}
