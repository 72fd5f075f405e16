import type { ChangeEvent, Ref } from "react";

interface PictureFileFieldProps {
  /** Receives the field, on which a click opens the system's choice of files. */
  readonly ref: Ref<HTMLInputElement>;
  readonly onPick: (file: File) => void;
}

/** Asks the system for one picture. It is never seen: its site opens it. */
export function PictureFileField({ ref, onPick }: PictureFileFieldProps) {
  const take = ({ currentTarget }: ChangeEvent<HTMLInputElement>): void => {
    const file = currentTarget.files?.[0];
    // Emptied at once, so that picking the same file again counts as another pick.
    currentTarget.value = "";
    if (file) onPick(file);
  };
  return <input ref={ref} type="file" accept="image/*" hidden tabIndex={-1} aria-hidden="true" onChange={take} />;
}
