import { type FileHandle, type FileVersion, isSameVersion } from '@shared/data/file'
import { toError } from '@shared/utils/errorMessage'
import { PDFDataRangeTransport } from 'pdfjs-dist'

import { ipcApi } from '@renderer/services/ipcApi'

const PDF_RANGE_CHUNK_SIZE_BYTES = 1024 * 1024
const PDF_MAX_ASSEMBLED_RANGE_BYTES = 16 * PDF_RANGE_CHUNK_SIZE_BYTES

export class PdfRangeTooLargeError extends RangeError {
  override readonly name = 'PdfRangeTooLargeError'
  readonly rangeLength: number
  readonly maxRangeLength = PDF_MAX_ASSEMBLED_RANGE_BYTES

  constructor(
    readonly begin: number,
    readonly end: number,
  ) {
    const length = end - begin
    super(`PDF byte range is too large to assemble: ${length} bytes exceeds ${PDF_MAX_ASSEMBLED_RANGE_BYTES}`)
    this.rangeLength = length
  }
}

/** Fetches what the viewer needs of a file, never the whole of it, and ends when somebody else changes the file. */
export class PdfFileRangeTransport extends PDFDataRangeTransport {
  private isAborted = false
  private hasFailed = false
  private expectedVersion: FileVersion | undefined

  constructor(
    private readonly handle: FileHandle,
    private readonly size: number,
    private readonly onError: (error: Error) => void,
  ) {
    if (!Number.isSafeInteger(size) || size < 0) throw new RangeError(`Invalid PDF file length: ${size}`)
    super(size, null)
  }

  override requestDataRange(begin: number, end: number): void {
    if (this.isInactive()) return
    this.readRange(begin, end).catch((error: unknown) => {
      if (this.isInactive()) return
      this.hasFailed = true
      this.onError(toError(error))
    })
  }

  override abort(): void {
    this.isAborted = true
  }

  isInactive(): boolean {
    return this.isAborted || this.hasFailed
  }

  async readRange(begin: number, end: number): Promise<void> {
    const isWhole = Number.isSafeInteger(begin) && Number.isSafeInteger(end)
    if (!isWhole || begin < 0 || end <= begin || end > this.size) {
      throw new RangeError(`Invalid PDF byte range: ${begin}-${end} of ${this.size}`)
    }
    if (end - begin > PDF_MAX_ASSEMBLED_RANGE_BYTES) throw new PdfRangeTooLargeError(begin, end)
    const range = new Uint8Array(end - begin)
    for (let offset = begin; offset < end; offset += PDF_RANGE_CHUNK_SIZE_BYTES) {
      if (this.isInactive()) return
      const length = Math.min(PDF_RANGE_CHUNK_SIZE_BYTES, end - offset)
      const { content, version } = await ipcApi.request('file.read', {
        handle: this.handle,
        options: { mode: 'range', offset, length },
      })
      if (this.isInactive()) return
      this.validateVersion(version)
      if (content.length !== length) {
        throw new Error(
          `Short PDF read at offset ${offset}: expected ${length} bytes, received ${content.length}`,
        )
      }
      range.set(content as Uint8Array, offset - begin)
    }
    if (!this.isInactive()) this.onDataRange(begin, range)
  }

  private validateVersion(version: FileVersion): void {
    const { mtime, size } = version
    if (size !== this.size) {
      throw new Error(
        `PDF file size changed during range read: expected ${this.size} bytes, received ${size}`,
      )
    }
    const expected = (this.expectedVersion ??= version)
    if (!isSameVersion(expected, version)) {
      throw new Error(
        `PDF file changed during range read: expected mtime ${expected.mtime} and size ${expected.size}, ` +
          `received mtime ${mtime} and size ${size}`,
      )
    }
  }
}
