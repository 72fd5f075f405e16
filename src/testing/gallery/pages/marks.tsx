/*
 * Shows the small marks and choosers: radio list, swatches, switches, ticks, badges and the app
 * icon. Three states feed them, for density, accent and on or off, and controls that share a state
 * move together. A few controls have a fixed look next to the live ones.
 */
import { useState } from "react";
import { AppIconChoiceProvider } from "../../../common/controls/app-icon-choice.tsx";
import { AppIcon } from "../../../common/controls/marks/app-icon.tsx";
import { ChannelHash, CountBadge, VerifiedMark } from "../../../common/controls/marks/marks.tsx";
import { PrivateChannelSwitch } from "../../../common/controls/marks/private-channel-switch.tsx";
import { RadioList } from "../../../common/controls/marks/radio-list.tsx";
import { Swatch, SwatchGroup } from "../../../common/controls/marks/swatch.tsx";
import { Switch } from "../../../common/controls/marks/switch.tsx";
import { TickBox } from "../../../common/controls/marks/tick-box.tsx";
import { Stand } from "../stand.tsx";

/**
 * Each colour is the key, the name and the face of its swatch at once, so none may stand here
 * twice.
 */
const ACCENTS = ["#5865f2", "#3ba55c", "#faa61a", "#eb459f"];
const DENSITIES = ["Compact", "Default", "Spacious"];

/**
 * The counts have one, two and four digits and are drawn in both kinds of badge, to show how the
 * badge takes longer numbers. Each app icon choice has a provider of its own, which is how three
 * choices can stand side by side on one page.
 */
export function Page() {
  // Must be one of DENSITIES, as the radio list finds its chosen entry by this key.
  const [density, setDensity] = useState("Default");
  // Both groups of swatches set this, but only the accents show it. The theme swatches have the
  // second one chosen for good, so a click on the third theme moves the mark in the accent group
  // to "#faa61a" and leaves its own group as it was.
  const [accent, setAccent] = useState("#5865f2");
  // Shared by the switches and the private channel. Two switches show the opposite: while this is
  // true they are off, and when one reports true, false is stored. Both negations are needed,
  // since with only one of them the switch would fall out of step with its own report. The
  // disabled switch is on whatever this says.
  const [on, setOn] = useState(true);
  return (
    <>
      <Stand title="Radio list" stacked width={300}>
        <RadioList
          label="Density"
          choices={DENSITIES.map((key) => ({ key, content: key }))}
          chosen={density}
          onChoose={setDensity}
        />
      </Stand>
      <Stand title="Swatches">
        <h3 id="accents">Accent</h3>
        <SwatchGroup labelledBy="accents">
          {ACCENTS.map((each) => (
            <Swatch
              key={each}
              kind="Accent"
              name={each}
              face={each}
              chosen={each === accent}
              onChoose={() => setAccent(each)}
            />
          ))}
        </SwatchGroup>
        <SwatchGroup labelledBy="accents">
          {ACCENTS.map((each, index) => (
            <Swatch
              key={each}
              kind="Theme"
              name={each}
              face={`linear-gradient(135deg, ${each}, #000000)`}
              chosen={index === 1}
              line={index === 2 ? "Subtle" : undefined}
              onChoose={() => setAccent(each)}
            />
          ))}
        </SwatchGroup>
      </Stand>
      <Stand title="Switches">
        <span id="switched">Switched</span>
        <Switch labelledBy="switched" checked={on} onToggle={setOn} />
        <Switch labelledBy="switched" checked={!on} onToggle={(next) => setOn(!next)} />
        <Switch labelledBy="switched" checked={on} showsIndicator onToggle={setOn} />
        <Switch labelledBy="switched" checked={!on} showsIndicator onToggle={(next) => setOn(!next)} />
        <Switch labelledBy="switched" checked disabled onToggle={setOn} />
      </Stand>
      <Stand title="Private channel" stacked width={420}>
        <PrivateChannelSwitch
          checked={on}
          description="Only members and roles that you choose can see this channel."
          onToggle={setOn}
        />
      </Stand>
      <Stand title="Ticks, marks and badges">
        <TickBox kind="Checked" />
        <TickBox kind="Unchecked" />
        <VerifiedMark verified />
        <VerifiedMark verified={false} />
        <VerifiedMark verified size="Medium" />
        <ChannelHash locked={false} />
        <ChannelHash locked />
        {[3, 42, 1280].map((count) => (
          <CountBadge key={count} count={count} kind="Row" />
        ))}
        {[3, 42, 1280].map((count) => (
          <CountBadge key={count} count={count} kind="Rail" />
        ))}
      </Stand>
      <Stand title="App icon">
        {(["Flat", "Default", "Dark"] as const).map((choice) => (
          <AppIconChoiceProvider key={choice} choice={choice}>
            <AppIcon size={40} shape="Tile" markShare={0.8} />
            <AppIcon size={20} shape="Circle" markShare={0.7} />
          </AppIconChoiceProvider>
        ))}
      </Stand>
    </>
  );
}
