/** A child process that sends each message of its ports back, and tells the main process when one closes. */
import { openParentChannel } from "../desktop-shell/child/parent-channel.ts";

const channel = openParentChannel((message, [port]) => {
  port?.listen(
    (got) => port.post(got),
    () => channel.post({ closed: message }),
  );
});
