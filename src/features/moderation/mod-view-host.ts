import type { ProfileHost } from "../../common/controls/people/profile-host.ts";

/** What the parts of the moderator's view share. */
export type ModViewHost = Pick<ProfileHost, "core" | "readerId" | "system">;
