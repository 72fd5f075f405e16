import { randomUUID } from "node:crypto";
import { type MatrixEvent, number } from "./matrix-event.ts";

/** What others say while a message waits for so long was not there when the reader wrote it. */
const LATE_MS = 5000;

/** The id that a message goes out under, at every try. It begins with the time at which the reader wrote the message. */
export const newTransactionId = (time: number): string => `${time}-${randomUUID()}`;

/** When the message was written; no number where another program has named it. */
export const writtenAt = (transactionId: string | undefined): number => Number.parseInt(transactionId ?? "", 10);

/** Whether a message that has just come was written on this device long before it went out. */
export function wentOutLate({ unsigned }: MatrixEvent): boolean {
  const sentAt = Date.now() - (number(unsigned?.age) ?? 0);
  return sentAt - writtenAt(unsigned?.transaction_id) > LATE_MS;
}
