/** The words of dialogs and notices; "{{name}}" stands for a name. */
export const texts = {
  /** Dates, sizes and the order of names follow it. */
  language: 'en-US',
  ok: 'OK',
  cancel: 'Cancel',
  open: 'Open',
  save: 'Save',
  selectFolder: 'Select Folder',
  openTitle: 'Open',
  saveTitle: 'Save As',
  selectFolderTitle: 'Select Folder',

  places: 'Places',
  home: 'Home',
  desktop: 'Desktop',
  documents: 'Documents',
  pictures: 'Pictures',
  downloads: 'Downloads',
  computer: 'Computer',
  path: 'Path',
  back: 'Back',
  up: 'Parent Folder',
  hiddenFiles: 'Hidden Files',
  filter: 'File Type',
  allFiles: 'All Files',
  name: 'Name',
  size: 'Size',
  modified: 'Modified',
  emptyFolder: 'Nothing to show here',
  missingFolder: 'This folder does not exist',
  unreadableFolder: 'This folder cannot be read',

  newFolder: 'New Folder',
  create: 'Create',
  folderExists: '“{{name}}” already exists',
  folderFailed: 'The folder could not be created',
  replace: 'Replace',
  replaceQuestion: '“{{name}}” already exists. Replace it?',
  replaceDetail: 'Its present content will be lost.',
}

type DialogTexts = typeof texts

let readTexts = (): Partial<DialogTexts> => ({})

/** Other words in place of the English ones. They are read each time: the language may have changed. */
export const setTexts = (read: () => Partial<DialogTexts>): void => void (readTexts = read)

export const renewTexts = (): DialogTexts => Object.assign(texts, readTexts())

export const fillText = (text: string, name: string): string => text.replaceAll('{{name}}', () => name)
