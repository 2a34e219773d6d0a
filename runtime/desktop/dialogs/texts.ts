/** The words of the dialogs. Replace them with `dialogs.setTexts`; "{name}" stands for a name. */
export const texts = {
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
  downloads: 'Downloads',
  computer: 'Computer',
  path: 'Path',
  back: 'Back',
  up: 'Parent Folder',
  hiddenFiles: 'Hidden Files',
  files: 'Files',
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
  folderExists: '“{name}” already exists',
  folderFailed: 'The folder could not be created',
  replace: 'Replace',
  replaceQuestion: '“{name}” already exists. Replace it?',
  replaceDetail: 'Its present content will be lost.',
}

export type DialogTexts = typeof texts

export const fillText = (text: string, name: string): string => text.replaceAll('{name}', () => name)
