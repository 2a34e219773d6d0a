export {
  decodeFileText,
  encodeFileText,
  type FileTextSnapshot,
  MAX_EDITABLE_BYTES,
  readFile,
  UnsupportedFileTextError,
} from './fileText'
export { useFileEditSession } from './useFileEditSession'
