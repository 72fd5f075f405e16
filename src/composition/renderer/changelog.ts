/**
 * What each version brought, newest first, as the settings' Changelog page shows it. It is written by hand with each
 * release, before its build: "## VERSION - YYYY-MM-DD", then "### Features" and "### Fixes" with entries such as
 * "- **threads:** They open beside the room." The first release stays last, with its one sentence.
 */
export const bundledChangelog = `# Changelog

What each version of Talvero brought.

## 0.1.0 - 2026-12-30

The first release of Talvero for macOS and Linux.
`;
