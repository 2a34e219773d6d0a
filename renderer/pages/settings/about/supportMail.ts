/** Where people get help: a setting of the build. Without one no mail is offered. */
export const SUPPORT_EMAIL: string = import.meta.env.VITE_SUPPORT_EMAIL ?? ''

/** Mail programs take a plus sign as it stands, so spaces must not travel as one. */
export function mailLink(address: string, subject: string, body: string): string {
  const query = new URLSearchParams({ subject, body }).toString().replaceAll('+', '%20')
  return `mailto:${address}?${query}`
}
