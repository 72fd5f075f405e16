/**
 * What each version brought, newest first, as the settings' Changelog page shows it. It is written by hand with each
 * release, before its build: "## VERSION - YYYY-MM-DD", then "### Features" and "### Fixes" with entries such as
 * "- **threads:** They open beside the room."
 */
export const bundledChangelog = `# Changelog

What each version of Talvero brought.

## 0.1.0 - 2027-01-03

The first version.

### Features

- **rooms:** Your spaces stand on a rail, with their channels in categories. Conversations, friends and invitations are at Home.
- **messages:**
  - Replies, threads, reactions, polls, pins and edits, with formatting as you type
  - Pictures, videos, sounds, files and GIFs
  - What you send without a connection goes out later, after a restart too.
- **encryption:** What you say in encrypted rooms is for their people alone. Emoji that you compare verify your devices and friends, and a recovery key brings your messages to a new device.
- **search:** It finds words, people and files in the open room or its whole space, encrypted rooms included.
- **inbox:** Mentions and unread rooms in one place, and notifications on your desktop
- **people:** Friends, presence, a status of your own, nicknames, and a profile for each space
- **communities:** Make spaces and channels, invite people, give them roles, and send away those who misbehave.
- **appearance:** Light and dark themes, your own colours, compact messages, zoom and reduced motion
`;
