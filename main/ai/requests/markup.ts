import { escapeMarkup } from '@shared/utils/escapeMarkup'

/** For names from outside that stand in the markup of a prompt. */
export const escapeAttribute = (text: string): string => escapeMarkup(text).replace(/\s+/g, ' ')
