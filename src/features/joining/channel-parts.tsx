/*
 * Two parts of the form that makes a channel: its type and its privacy. Neither keeps state of its
 * own; the type is fixed, and the privacy switch reports to whoever renders it.
 */
import { PrivateChannelSwitch } from "../../common/controls/marks/private-channel-switch.tsx";
import { RadioList } from "../../common/controls/marks/radio-list.tsx";
import styles from "./create-in-space-dialog.module.css";

/**
 * Serves both as the visible caption and as the label handed to the list, so the two cannot drift
 * apart.
 */
const LABEL = "Channel Type";

const TEXT_CHANNEL = {
  key: "Text",
  content: (
    <>
      <span className={styles.type}>
        <span aria-hidden="true" className={styles.hash}>
          #
        </span>
        Text
      </span>
      <span className={styles.description}>Send messages, pictures, files and emoji</span>
    </>
  ),
};

/** What kind of channel is made. There is one. */
export function ChannelTypePart() {
  // The sole choice is also the chosen one, so there is nothing to do when it is chosen. A second
  // type would need state and a real handler here.
  return (
    <>
      <p className={styles.label}>{LABEL}</p>
      <RadioList
        label={LABEL}
        choices={[TEXT_CHANNEL]}
        chosen={TEXT_CHANNEL.key}
        onChoose={() => {}}
        className={styles.types}
      />
    </>
  );
}

interface PrivateChannelPartProps {
  readonly on: boolean;
  readonly onToggle: (on: boolean) => void;
}

/** Whether the new channel is for invited people only. */
export function PrivateChannelPart({ on, onToggle }: PrivateChannelPartProps) {
  return (
    <PrivateChannelSwitch
      checked={on}
      onToggle={onToggle}
      description="Only invited members will be able to see and join this channel."
      className={styles.private}
    />
  );
}
