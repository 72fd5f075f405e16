import { CORE_PORT_MESSAGE } from "../../shared/bridge/channels.ts";

/**
 * The page's core port, once the main process has handed it over. It is taken from a message of the page's own window
 * only: a framed page could post one too.
 */
export function corePortArrival(window: Window): Promise<MessagePort> {
  return new Promise((resolve) => {
    const take = ({ data, source, ports: [port] }: MessageEvent): void => {
      if (source !== window || data?.type !== CORE_PORT_MESSAGE || !port) return;
      window.removeEventListener("message", take);
      resolve(port);
    };
    window.addEventListener("message", take);
  });
}
