/**
 * Message boxes and file pickers in a small window of their own, so that they look the same everywhere and work
 * before the program has any window.
 *
 * Tests answer without a window, in the order of the dialogs to come:
 *   dialogs.answerNext(1)                       // a message box: the button's number
 *   dialogs.answerNext(['/tmp/a.txt'])          // a file picker: the paths
 *   dialogs.answerNext(null)                    // any of them: dismissed
 * From outside the same list goes into DIALOG_ANSWERS as JSON: DIALOG_ANSWERS='[1, ["/tmp/a.txt"], null]'.
 * Dialogs without such an answer open their page also in headless runs, where DevTools can work it.
 */
import path from 'node:path'

import { getPath } from '../../instance/index'
import type { AppWindow, Dialogs, FileFilter } from '../../types'
import { focusDialogOf, runDialog, setIcon } from './dialogWindow'
import { createFolder, findPlaces, findSaveTarget, listFolder } from './folders'
import { renewTexts, setTexts, texts } from './texts'

/** A button's number, the chosen paths, or null for a dismissed dialog. */
type DialogAnswer = number | string[] | null

interface RuntimeDialogs extends Dialogs {
  setTexts: typeof setTexts
  setIcon: typeof setIcon
  /** Answers the next dialog that has no answer yet, without showing it. */
  answerNext(answer: DialogAnswer): void
}

const answers: DialogAnswer[] = JSON.parse(process.env.DIALOG_ANSWERS || '[]') as DialogAnswer[]

/** Undefined: nobody has answered beforehand. */
function nextAnswer<Kind extends DialogAnswer>(
  fits: (answer: DialogAnswer) => answer is Kind,
  dialog: string,
) {
  const answer = answers.shift()
  if (answer === undefined || answer === null || fits(answer)) return answer
  throw new Error(`The prepared answer ${JSON.stringify(answer)} does not fit the dialog "${dialog}"`)
}

const isButton = (answer: DialogAnswer) => typeof answer === 'number'
const isPaths = (answer: DialogAnswer) => Array.isArray(answer)

export const dialogs: RuntimeDialogs = {
  setTexts,
  setIcon,
  answerNext: (answer) => answers.push(answer),

  async showMessageBox({ message, title = message, detail, type = 'none', ...options }, parent) {
    const texts = renewTexts()
    const buttons = options.buttons?.length ? options.buttons : [texts.ok]
    const cancelId = options.cancelId ?? buttons.length - 1
    const prepared = nextAnswer(isButton, message)
    if (prepared !== undefined) return { response: prepared ?? cancelId }
    // Windows shows the buttons in their order, the other desktops end with the default one.
    const endsWithDefault = process.platform !== 'win32'
    const box = {
      type,
      message,
      detail,
      buttons,
      defaultId: options.defaultId ?? 0,
      cancelId,
      endsWithDefault,
    }
    const content = { kind: 'message', title, options: box } as const
    const response = await runDialog<number>(content, {}, parent, options.signal)
    return { response: response ?? cancelId }
  },

  async showOpenDialog({ properties = [], ...options }, parent) {
    const texts = renewTexts()
    const isFolder = properties.includes('openDirectory') && !properties.includes('openFile')
    const title = options.title ?? (isFolder ? texts.selectFolderTitle : texts.openTitle)
    const prepared = nextAnswer(isPaths, title)
    const filePaths =
      prepared === undefined
        ? await pickFiles(
            title,
            {
              mode: isFolder ? 'folder' : 'file',
              acceptLabel: isFolder ? texts.selectFolder : texts.open,
              isMultiple: properties.includes('multiSelections'),
              canCreateFolder: properties.includes('createDirectory'),
              showsHidden: properties.includes('showHiddenFiles'),
              filters: isFolder ? [] : options.filters,
              defaultPath: options.defaultPath,
            },
            parent,
          )
        : prepared
    return { canceled: !filePaths, filePaths: filePaths ?? [] }
  },

  async showSaveDialog({ title: givenTitle, defaultPath, filters }, parent) {
    const texts = renewTexts()
    const title = givenTitle ?? texts.saveTitle
    const prepared = nextAnswer(isPaths, title)
    const save = {
      mode: 'save',
      acceptLabel: texts.save,
      canCreateFolder: true,
      defaultPath,
      filters,
    } as const
    const paths = prepared === undefined ? await pickFiles(title, save, parent) : prepared
    return paths?.[0] ? { canceled: false, filePath: paths[0] } : { canceled: true }
  },
}

interface PickerOptions {
  mode: 'file' | 'folder' | 'save'
  acceptLabel: string
  canCreateFolder: boolean
  isMultiple?: boolean
  showsHidden?: boolean
  filters?: FileFilter[]
  defaultPath?: string
}

type Picked = { path: string } | { folder: string; names: string[] }

let lastFolder = ''
/** Windows in which somebody chooses files right now. */
const choosing = new Set<AppWindow>()

async function pickFiles(
  title: string,
  options: PickerOptions,
  parent?: AppWindow,
): Promise<string[] | null> {
  if (!parent) return showPicker(title, options)
  // A double click asks twice, but chooses once.
  if (choosing.has(parent)) {
    focusDialogOf(parent)
    return null
  }
  choosing.add(parent)
  try {
    return await showPicker(title, options, parent)
  } finally {
    choosing.delete(parent)
  }
}

async function showPicker(
  title: string,
  options: PickerOptions,
  parent?: AppWindow,
): Promise<string[] | null> {
  const { defaultPath = '', filters = [], isMultiple = false, showsHidden = false, ...rest } = options
  const start = await findStart(defaultPath)
  const everything = { name: texts.allFiles, extensions: ['*'] }
  const picked = await runDialog<Picked>(
    {
      kind: 'files',
      title,
      texts,
      options: {
        ...rest,
        ...start,
        isMultiple,
        showsHidden,
        filters: filters.length ? filters : [everything],
        places: await findPlaces(),
      },
    },
    { list: listFolder, createFolder, target: findSaveTarget },
    parent,
  )
  if (!picked) return null
  if ('path' in picked) {
    lastFolder = path.dirname(picked.path)
    return [picked.path]
  }
  lastFolder = picked.folder
  return picked.names.length ? picked.names.map((name) => path.join(picked.folder, name)) : [picked.folder]
}

/** The default path is a folder to begin in, a file to propose, or a bare name. */
async function findStart(defaultPath: string): Promise<{ folder: string; name: string }> {
  const usual = lastFolder || getPath('home', '')
  if (!defaultPath) return { folder: usual, name: '' }
  if (path.basename(defaultPath) === defaultPath && defaultPath !== '~')
    return { folder: usual, name: defaultPath }
  const { path: folder, selects, problem } = await listFolder(defaultPath)
  if (!problem) return { folder, name: selects ?? '' }
  // Not everybody has the folders that systems usually make.
  const isThere = !(await listFolder(path.dirname(folder))).problem
  return { folder: isThere ? path.dirname(folder) : usual, name: path.basename(folder) }
}
