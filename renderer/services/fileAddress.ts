/** Where a picture can be loaded from: pages reach files on the disk by an address that only they can use. */
export const toLoadableAddress = (url: string): string =>
  url.startsWith('file:') ? window.api.file.addressOf(url) : url
