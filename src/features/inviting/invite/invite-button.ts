/** How far the invitation of one candidate is. */
export type InviteStatus = "Invite" | "Sending" | "Sent";

/** What a candidate's button shows. */
export function inviteButtonOf(status: InviteStatus): {
  readonly label: string;
  readonly disabled: boolean;
} {
  return {
    label: status === "Sending" ? "Sending…" : status,
    disabled: status !== "Invite",
  };
}
