declare const stored: unique symbol

/** The text of a preference as the database holds it. Only this file makes one. */
export type StoredPreference = string & { [stored]: true }
