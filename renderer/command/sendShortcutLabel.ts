import type { SendShortcut } from '@shared/data/preference'

import { isMac, isWin } from '@renderer/components/kit'

const SUPER = isMac ? '⌘' : isWin ? 'Win' : 'Super'

/** What the key that sends a message is called on this system. */
export const getSendMessageShortcutLabel = (shortcut: SendShortcut): string =>
  shortcut
    .replace('Alt+', isMac ? '⌥+' : 'Alt+')
    .replace('Command+', `${SUPER}+`)
    .replace('+', ' + ')
