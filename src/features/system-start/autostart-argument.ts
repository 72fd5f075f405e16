/** The switch with which the login item starts the app. */
export const AUTOSTART_ARGUMENT = "--autostart";
