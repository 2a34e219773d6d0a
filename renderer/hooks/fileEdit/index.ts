export {
  changePlaceOfEditedFiles,
  editNewFile,
  type FileEditSession,
  getFileEditSession,
  getFileEditSessions,
} from './FileEditSession'
export {
  decodeFileText,
  encodeFileText,
  type FileTextSnapshot,
  MAX_EDITABLE_BYTES,
  readFile,
  UnsupportedFileTextError,
} from './fileText'
export { describePlace, storeAtTheEnd, storeLast } from './storeLast'
export {
  useFileEditSession,
  useFileEditState,
  useHasUnsavedText,
  useLoadedText,
  useOpenFileEdit,
  useStorageTrouble,
} from './useFileEditSession'
