import { useRef } from "react";
import { SearchField } from "../../../common/controls/fields/search-field.tsx";
import { useSpokenResults } from "../../../common/controls/speak.ts";

interface SettingsSearchFieldProps {
  readonly term: string;
  /** How many sections hold the term. */
  readonly found: number;
  readonly onTermChange: (term: string) => void;
}

/** Finds a setting by a part of its name. Escape empties the field first, and only then closes the settings. */
export function SettingsSearchField({ term, found, onTermChange }: SettingsSearchFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  useSpokenResults(field, term, found);
  return (
    <SearchField
      ref={field}
      placement="Navigation"
      label="Search settings"
      placeholder="Search"
      value={term}
      onChange={onTermChange}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || event.nativeEvent.isComposing || term === "") return;
        event.preventDefault();
        event.stopPropagation();
        onTermChange("");
      }}
    />
  );
}
