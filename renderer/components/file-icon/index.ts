export { FileIcon } from './FileIcon'
