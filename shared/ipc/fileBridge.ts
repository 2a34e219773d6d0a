import type {
  AbsoluteFilePath,
  CreateInternalEntryInput,
  EnsureExternalEntryInput,
  FileEntry,
  FileHandle,
  FileMetadata,
} from '../data/file'

export interface FileDialogOptions {
  title?: string
  defaultPath?: string
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'showHiddenFiles' | 'createDirectory')[]
  /** Extensions without their dot; "*" is any. */
  filters?: { name: string; extensions: string[] }[]
}

/** Options for listing a folder. `maxEntries` limits the length of the list; 0 as `maxDepth` means no limit. */
export interface DirectoryListOptions {
  recursive?: boolean
  maxDepth?: number
  includeHidden?: boolean
  includeFiles?: boolean
  includeDirectories?: boolean
  maxEntries?: number
  searchPattern?: string
  /** Best matches first; files only. */
  fuzzy?: boolean
  /** Leaves out what the folder's ".gitignore" names, and build output; default true. */
  respectGitignore?: boolean
}

export interface DirectoryEntry {
  path: string
  isDirectory: boolean
}

export interface MarkdownUploadResult {
  fileCount: number
  folderCount: number
  skippedFiles: number
  failedFiles: number
}

/** Result of a sweep, which removes unused files from the file store. */
export interface SweepResult {
  orphanEntriesByOrigin: Partial<Record<FileEntry['origin'], number>>
  orphanEntriesTotal: number
  entryCleanup: { outcome: 'completed' | 'skipped' | 'failed'; deleted: number; failed: number }
  outcome: 'completed' | 'partial' | 'aborted' | 'failed'
  lastRunAt: number
  errorsByType?: Record<string, number>
  fsSweepIssue?: string
  abortReason?: string
  errorMessage?: string
}

/** `window.api.file`. Managed files have typed routes as well; see `fileRequestSchemas`. */
export interface FileBridge {
  createInternalEntry(source: CreateInternalEntryInput): Promise<FileEntry>
  ensureExternalEntry(file: EnsureExternalEntryInput): Promise<FileEntry>
  getPhysicalPath(entry: { id: string }): Promise<AbsoluteFilePath>
  /** Deletes a stored file, or a file on the disk, permanently. */
  permanentDelete(handle: FileHandle): Promise<void>
  runSweep(): Promise<SweepResult>

  /** Lets the user choose files; undefined when they cancel. */
  select(options?: FileDialogOptions): Promise<FileMetadata[] | undefined>
  get(path: string): Promise<FileMetadata | null>
  /** Lets the user choose a file and reads it, unlike the route "file.open". `content` is absent from 2 GiB on. */
  open(
    options?: FileDialogOptions,
  ): Promise<{ fileName: string; filePath: string; size: number; content?: Uint8Array } | undefined>
  selectFolder(options?: FileDialogOptions): Promise<string | undefined>
  /** Writes to a file that the user chooses, and returns its path; undefined when they cancel. */
  save(
    fileName: string,
    content: string | Uint8Array,
    options?: FileDialogOptions,
  ): Promise<string | undefined>
  /** Returns false when the user cancels. */
  saveImage(name: string, dataUrl: string): Promise<boolean>
  write(path: string, content: string | Uint8Array): Promise<void>
  /** Extracts the text of a document or text file. */
  readExternal(path: string, detectEncoding?: boolean): Promise<string>
  /** Returns a path in a new temporary folder. */
  createTempFile(name: string): Promise<AbsoluteFilePath>
  /** Opens a file with the system's default program, unless that would execute it. */
  openPath(path: string): Promise<void>
  showInFolder(path: string): Promise<void>
  /** Reads an image from the file store, by its stored name. */
  binaryImage(storedName: string): Promise<{ data: Uint8Array; mime: string }>
  /** The path of a picked, dropped or pasted file; empty for one that was never on the disk. */
  getPathForFile(file: File): Promise<string>
  /** Address at which the page can load a "file://" URL: for `src`, `fetch` and range requests. */
  addressOf(fileUrl: string): string

  validateNotesDirectory(path: string): Promise<boolean>
  /** Returns an unused name for the folder that the system allows. */
  checkFileName(folder: string, name: string, isNote: boolean): Promise<{ safeName: string; exists: boolean }>
  mkdir(path: string): Promise<string>
  move(source: string, destination: string): Promise<void>
  moveDir(source: string, destination: string): Promise<void>
  /** Renames a file; ".md" is added to the name. */
  rename(path: string, newName: string): Promise<void>
  renameDir(path: string, newName: string): Promise<void>
  /** Moves a file to the system's trash. */
  deleteExternalFile(path: string): Promise<void>
  deleteExternalDir(path: string): Promise<void>
  batchUploadMarkdown(paths: string[], folder: string): Promise<MarkdownUploadResult>
  listDirectory(path: string, options?: DirectoryListOptions): Promise<string[]>
  listDirectoryEntries(path: string, options?: DirectoryListOptions): Promise<DirectoryEntry[]>
}

/** `window.api.fs`. Accepts paths and "file://" URLs. */
export interface FsBridge {
  read(path: string): Promise<Uint8Array>
  read(path: string, encoding: string): Promise<string>
  /** Detects the encoding. */
  readText(path: string): Promise<string>
}
