import type { Node } from '@tiptap/pm/model'
import { getI18n } from 'react-i18next'

/** Those that the user wanted to see or has put into a note; they show wherever they stand. */
const shown = new Set<string>()

/**
 * Pictures from the web that a note was read with wait for a press: each tells its server that somebody reads the note, and
 * whatever else stands in its address. Notes come from models and from other people, too.
 */
export class RemoteImages {
  #waiting = new Set<string>()
  readonly #listeners = new Set<() => void>()

  noteRead(doc: Node): void {
    this.#waiting.clear()
    doc.descendants(({ type, attrs }) => {
      const src = String(attrs.src ?? '')
      if (type.name === 'image' && !shown.has(src) && isRemote(src)) this.#waiting.add(src)
    })
  }

  /** Asked for each picture that is about to show. */
  mustWait(src: string): boolean {
    if (this.#waiting.has(src)) return true
    if (isRemote(src)) shown.add(src)
    return false
  }

  showAll = (): void => {
    for (const src of this.#waiting) shown.add(src)
    this.#waiting.clear()
    for (const listener of this.#listeners) listener()
  }

  onShow(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
}

/** What stands in the place of one that waits. */
export function drawRemoteImage(
  src: string,
  alt: string | null | undefined,
  onPress: () => void,
): HTMLElement {
  const { t } = getI18n()
  const button = document.createElement('button')
  const host = document.createElement('span')
  host.textContent = hostOf(src)
  button.append(alt || t('models.type.image'), host)
  Object.assign(button, { type: 'button', className: 'remote-picture', onclick: onPress })
  button.title = t('richEditor.image.show_remote')
  return button
}

/** As the browser reads it, which takes "\\host\a" for an address, too, and "file://host/a" for one in the network. */
const hostOf = (src: string): string => URL.parse(src, document.baseURI)?.host ?? ''
const isRemote = (src: string): boolean => !['', location.host].includes(hostOf(src))
