import { randomUUID } from "node:crypto";

/** The id that a message goes out under, at every try. It begins with the time at which the reader wrote the message. */
export const newTransactionId = (time: number): string => `${time}-${randomUUID()}`;

/** When the message was written; no number where another program has named it. */
export const writtenAt = (transactionId: string | undefined): number => Number.parseInt(transactionId ?? "", 10);
