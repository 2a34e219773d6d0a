import type { Dialogs } from '../../types'

export interface DialogTexts {
  ok: string
  cancel: string
}

export interface RuntimeDialogs extends Dialogs {
  /** Replaces the English texts of buttons and labels. */
  setTexts(texts: Partial<DialogTexts>): void
}

export const dialogs: RuntimeDialogs = {
  showMessageBox: async ({ cancelId }) => ({ response: cancelId ?? 0 }),
  showOpenDialog: async () => ({ canceled: true, filePaths: [] }),
  showSaveDialog: async () => ({ canceled: true }),
  setTexts: () => {},
}
