import { SearchField } from "../../../common/controls/fields/search-field.tsx";

interface SettingsSearchFieldProps {
  readonly term: string;
  readonly onTermChange: (term: string) => void;
}

/** Finds a setting by a part of its name. Escape empties the field first, and only then closes the settings. */
export function SettingsSearchField({ term, onTermChange }: SettingsSearchFieldProps) {
  return (
    <SearchField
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
