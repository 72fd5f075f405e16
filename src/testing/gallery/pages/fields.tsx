/*
 * Shows text fields, search fields and pickers in their variations. Several controls share one
 * state, so what is done in one appears in its neighbours, and others have a fixed value but still
 * report into that state. The choices of the pickers are printed as JSON at the end.
 */
import { useState } from "react";
import { Picker } from "../../../common/controls/fields/picker.tsx";
import type { PickerOption } from "../../../common/controls/fields/picker-choice.ts";
import { SearchField } from "../../../common/controls/fields/search-field.tsx";
import { MultilineField, ReadOnlyKeyBox, TextField } from "../../../common/controls/fields/text-field.tsx";
import { Stand } from "../stand.tsx";

/**
 * Only the first option has a hint, so options with and without one stand in the same list.
 */
const OPTIONS: readonly PickerOption[] = [
  { key: "link", label: "Links", hint: "Messages with an address in them" },
  { key: "file", label: "Files" },
  { key: "image", label: "Pictures" },
  { key: "video", label: "Videos" },
  { key: "sound", label: "Sounds" },
  { key: "poll", label: "Polls" },
];

/**
 * Built once at load, so that the picker gets the same array on each draw and not ten thousand new
 * objects. The keys are the indexes as text, "0" to "9999".
 */
const PEOPLE = Array.from({ length: 10_000 }, (_, index) => ({ key: `${index}`, label: `Person ${index}` }));

export function Page() {
  // Name, password and topic all show this. The empty, code and disabled fields show fixed values,
  // yet their reports come here too: a text typed into the empty one replaces the name and leaves
  // that field empty.
  const [text, setText] = useState("Talvero");
  const [term, setTerm] = useState("");
  // "gone" is no key in OPTIONS, so the picker begins with a choice that it has no option for. The
  // People picker reports here as well while its own `chosen` stays empty, so a choice there
  // replaces what Kinds has chosen.
  const [many, setMany] = useState<readonly string[]>(["image", "link", "gone"]);
  // Undefined means that nothing is chosen, and is printed as null. The output starts as
  // [["image","link","gone"],"file","poll"].
  const [one, setOne] = useState<string | undefined>("file");
  // Has no empty state, unlike the choice above, so it must start with a key that is in OPTIONS.
  const [exact, setExact] = useState("poll");
  return (
    <>
      <Stand title="Text fields" stacked width={360}>
        <TextField kind="Text" label="Name" value={text} onChange={setText} />
        <TextField kind="Text" label="Empty" placeholder="What is it called?" value="" onChange={setText} />
        <TextField kind="Password" label="Password" value={text} onChange={setText} />
        <TextField kind="Code" label="Colour" value="#5865f2" onChange={setText} />
        <TextField kind="Text" label="Disabled" value="Not now" disabled onChange={setText} />
        <ReadOnlyKeyBox label="Recovery key" value="EsTc 7Rkq mX2b 9fPa LwQe 41Zd hNvy 8sUo Ec3j Kt6g VbAr 5xYi" />
        <label htmlFor="topic">Topic</label>
        <MultilineField id="topic" value={text} onChange={setText} />
      </Stand>
      <Stand title="Search" stacked width={360}>
        <SearchField label="Search friends" placeholder="Search" value={term} onChange={setTerm} />
        <SearchField
          label="Search settings"
          placeholder="Search"
          placement="Navigation"
          value={term}
          onChange={setTerm}
        />
      </Stand>
      <Stand title="Pickers" stacked width={240}>
        <Picker label="Kinds" kind="Many" options={OPTIONS} placeholder="Any kind" chosen={many} onChoose={setMany} />
        <Picker label="Kind" kind="AtMostOne" options={OPTIONS} placeholder="Any" chosen={one} onChoose={setOne} />
        <Picker label="Exactly" kind="ExactlyOne" options={OPTIONS} chosen={exact} onChoose={setExact} />
        <Picker label="People" kind="Many" options={PEOPLE} placeholder="Anybody" chosen={[]} onChoose={setMany} />
        <Picker label="Disabled" kind="ExactlyOne" options={OPTIONS} chosen="file" disabled onChoose={setExact} />
        <output aria-label="Chosen">{JSON.stringify([many, one ?? null, exact])}</output>
      </Stand>
    </>
  );
}
