import type { PeerCertificate } from "node:tls";
import { record, text } from "../matrix-event.ts";
import { drawableText } from "../text/drawable.ts";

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

const codeOf = (error: unknown): string => text(record(record(error)?.cause)?.code) ?? "";

/** Whether a request failed as the server's certificate is good for nothing. */
export function isBadCertificate(error: unknown): boolean {
  const code = codeOf(error);
  return UNTRUSTED.has(code) || [EXPIRED, EARLY, OTHER_NAME].includes(code);
}

let isSystemTrusted = false;

/**
 * Trusts the authorities that the system trusts, such as a company's own, beside those that everybody knows. They are read
 * only where a certificate needs them: that takes as long as a tenth of a start.
 */
export const trustingFetch: typeof fetch = async (resource, init) => {
  const wasSystemTrusted = isSystemTrusted;
  try {
    return await fetch(resource, init);
  } catch (error) {
    if (wasSystemTrusted || !UNTRUSTED.has(codeOf(error))) throw error;
    const { getCACertificates, setDefaultCACertificates } = await import("node:tls");
    if (!isSystemTrusted) {
      setDefaultCACertificates([...getCACertificates("default"), ...getCACertificates("system")]);
      isSystemTrusted = true;
    }
    // What is read piece by piece can't be sent again.
    if (init?.body instanceof ReadableStream) throw error;
    return fetch(resource, init);
  }
};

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
      return `is another server's${made && `, "${made}"`}`;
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
