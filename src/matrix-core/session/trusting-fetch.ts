import type { PeerCertificate } from "node:tls";
import { Logger } from "../../shared/log.ts";
import { record, text } from "../matrix-event.ts";
import { drawableText } from "../text/drawable.ts";

const log = new Logger("matrix-core/session/trusting-fetch");

/** Nobody whom we know of has vouched for the certificate. */
const UNTRUSTED = new Set([
  "CERT_UNTRUSTED",
  "DEPTH_ZERO_SELF_SIGNED_CERT",
  "SELF_SIGNED_CERT_IN_CHAIN",
  "UNABLE_TO_GET_ISSUER_CERT",
  "UNABLE_TO_GET_ISSUER_CERT_LOCALLY",
  "UNABLE_TO_VERIFY_LEAF_SIGNATURE",
]);
const EXPIRED = "CERT_HAS_EXPIRED";
const EARLY = "CERT_NOT_YET_VALID";
const OTHER_NAME = "ERR_TLS_CERT_ALTNAME_INVALID";

const NAMING_LIMIT_MS = 5000;
const LONGEST_NAME = 100;
const READING_LIMIT_MS = 10_000;
const MOST_BYTES = 64 * 1024 * 1024;

const codeOf = (error: unknown): string => text(record(record(error)?.cause)?.code) ?? "";

/** Whether a request failed as the server's certificate is good for nothing. */
export function isBadCertificate(error: unknown): boolean {
  const code = codeOf(error);
  return UNTRUSTED.has(code) || [EXPIRED, EARLY, OTHER_NAME].includes(code);
}

/** The system's authorities are read again after this. */
const READ_MS = 5000;

let readAt = Number.NEGATIVE_INFINITY;
let reading = Promise.resolve();

/**
 * Trusts the authorities that the system trusts, such as a company's own, beside those that everybody knows. They are read
 * only where a certificate needs them, and again where one needs others: whoever is told of it may add its authority.
 */
export const trustingFetch: typeof fetch = async (resource, init) => {
  try {
    return await fetch(resource, init);
  } catch (error) {
    if (!UNTRUSTED.has(codeOf(error))) throw error;
    if (performance.now() - readAt > READ_MS) {
      readAt = performance.now();
      reading = trustSystem().catch((fault: unknown) => log.warn("the system's authorities can't be read", { fault }));
    }
    await reading;
    // What is read piece by piece can't be sent again.
    if (init?.body instanceof ReadableStream) throw error;
    return fetch(resource, init);
  }
};

/** A process reads them once only, and does nothing else meanwhile. So another one does. */
async function trustSystem(): Promise<void> {
  const [{ execFile }, { promisify }, { getCACertificates, setDefaultCACertificates }] = await Promise.all([
    import("node:child_process"),
    import("node:util"),
    import("node:tls"),
  ]);
  const program = 'JSON.stringify(require("node:tls").getCACertificates("system"))';
  const options = { timeout: READING_LIMIT_MS, maxBuffer: MOST_BYTES };
  const { stdout } = await promisify(execFile)(process.execPath, ["-p", program], options);
  setDefaultCACertificates([...getCACertificates("bundled"), ...getCACertificates("extra"), ...JSON.parse(stdout)]);
}

/** What is wrong with the certificate at an address, in words that follow "the certificate of …". */
export async function certificateFault(address: string, error: unknown): Promise<string> {
  const { subject, issuer, valid_from, valid_to } = (await certificateAt(address)) ?? {};
  const [made, by] = [nameOf(subject), nameOf(issuer)];
  const [from, until] = [dayOf(valid_from), dayOf(valid_to)];
  switch (codeOf(error)) {
    case EXPIRED:
      return `ran out${until && ` on ${until}`}`;
    case EARLY:
      return `is not valid yet${from && `, but from ${from} on`}`;
    case OTHER_NAME:
      return `doesn't hold for that address${made && made !== new URL(address).hostname ? `, but for "${made}"` : ""}`;
    default:
      return `comes from ${by ? `"${by}"` : "an authority"}, which this system doesn't trust`;
  }
}

/** The certificate that a server shows, be it good or not. Nothing is sent there. */
async function certificateAt(address: string): Promise<PeerCertificate | undefined> {
  const [{ connect }, { isIP }] = await Promise.all([import("node:tls"), import("node:net")]);
  const { hostname, port } = new URL(address);
  const host = hostname.replace(/^\[|\]$/g, "");
  return new Promise((resolve) => {
    const socket = connect({ host, port: Number(port || 443), ...(isIP(host) ? {} : { servername: host }) });
    // Heard before the certificate is checked, which ends the connection.
    socket.prependListener("secure", () => resolve(socket.getPeerCertificate()));
    socket.setTimeout(NAMING_LIMIT_MS, () => socket.destroy());
    socket.once("secureConnect", () => socket.destroy());
    socket.on("error", () => undefined);
    socket.on("close", () => resolve(undefined));
  });
}

const dayOf = (time: string | undefined): string =>
  time ? new Date(time).toLocaleDateString("en-GB", { day: "numeric", month: "long", year: "numeric" }) : "";

const nameOf = (owner: PeerCertificate["subject"] | undefined): string =>
  drawableText([owner?.CN ?? owner?.O ?? ""].flat().join(", "), LONGEST_NAME).trim();
