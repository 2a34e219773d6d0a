export type PackageFormat = 'mcpb' | 'dxt'

const MCP_PACKAGE_UPLOAD_MAX_BYTES = 100 * 1024 * 1024

/** The bytes of an uploaded package, if its name and size are in order. */
export function validatePackageUploadPayload(
  fileBuffer: unknown,
  fileName: unknown,
  packageFormat: PackageFormat,
): Uint8Array {
  const refuse = (reason: string) => new Error(`Invalid MCP package upload: ${reason}`)
  if (typeof fileName !== 'string') throw refuse('file name must be a string')
  if (!fileName.trim()) throw refuse('file name cannot be empty')
  if (fileName !== fileName.trim()) throw refuse('file name cannot contain leading or trailing whitespace')
  if (/[\0/\\]/.test(fileName)) throw refuse('file name cannot contain path separators')
  if (!fileName.toLowerCase().endsWith(`.${packageFormat}`)) throw refuse(`expected a .${packageFormat} file`)
  const isView = ArrayBuffer.isView(fileBuffer)
  if (!isView && !(fileBuffer instanceof ArrayBuffer)) throw refuse('file buffer must be an ArrayBuffer')
  const bytes = isView
    ? new Uint8Array(fileBuffer.buffer, fileBuffer.byteOffset, fileBuffer.byteLength)
    : new Uint8Array(fileBuffer)
  if (bytes.length === 0) throw refuse('file buffer cannot be empty')
  if (bytes.length > MCP_PACKAGE_UPLOAD_MAX_BYTES) throw refuse('file exceeds the 100 MiB size limit')
  return bytes
}
