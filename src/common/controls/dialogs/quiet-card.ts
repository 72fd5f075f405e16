interface QuietCard {
  readonly role: "application";
  readonly "aria-label": string;
}

/**
 * For the card of a dialogue that takes the first focus itself: a screen reader then says the dialogue's name, and not
 * whatever stands in the card.
 */
export const quietCard = (label: string): QuietCard => ({ role: "application", "aria-label": label });
