export {
  type BinaryInstallError,
  BinaryInstallErrorDialog,
  BinaryInstallFailureRow,
  BinaryInstallingHint,
} from './BinaryInstallParts'
export { type BinaryView, interpretBinarySnapshot } from './binaryView'
export { useBinarySnapshots } from './useBinarySnapshots'
