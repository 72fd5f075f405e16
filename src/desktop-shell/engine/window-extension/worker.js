// The desktop shell calls the engine's window functions in this worker. A listener keeps it installed.
self.addEventListener("install", () => self.skipWaiting());
