/*
 * Holds the words for failed identity resets, shared by the password dialogue and the browser
 * approval.
 */
import { reasonOf } from "../../shared/core-error.ts";

export const ACCOUNT_PAGE_FAILED = "The account page could not be opened.";
export const WRONG_PASSWORD_PROBLEM = "That password is not right. Check it and try again.";

export const resetProblemOf = (error: unknown): string => `Your identity could not be reset: ${reasonOf(error)}`;
