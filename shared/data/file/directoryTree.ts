import { z } from 'zod'

import { compareNames } from '../../utils/compareNames'

/** Times in milliseconds since 1970. */
export interface TreeNodeStats {
  mtime: number
  birthtime: number
  size?: number
}

/** A tree node as it is sent between processes. */
export interface SerializedTreeNode {
  kind: 'file' | 'directory'
  path: string
  basename?: string
  stats?: TreeNodeStats
  children?: Record<string, SerializedTreeNode>
}

interface NodeInit {
  path: string
  stats?: TreeNodeStats
}

const toSlashes = (path: string) => path.replaceAll('\\', '/')
const joinPath = (folder: string, name: string) => (folder.endsWith('/') ? folder : `${folder}/`) + name

/**
 * A file or folder below a watched folder. Paths have "/" between their segments on every system.
 */
abstract class Node {
  abstract readonly kind: 'file' | 'directory'
  stats?: TreeNodeStats
  #path = ''
  #basename = ''
  /** Weak, so that keeping one node does not keep the whole tree in memory. */
  #parent?: WeakRef<TreeDir>

  constructor({ path, stats }: NodeInit) {
    this.#setPath(toSlashes(path))
    if (stats) this.stats = stats
  }

  get path(): string {
    return this.#path
  }

  /** Changes the paths of the node and everything below it. It stays in its folder: detach and attach it to move it. */
  set path(value: string) {
    const path = toSlashes(value)
    if (path === this.#path) return
    const { basename } = this
    this.#setPath(path)
    this.#follow(basename)
  }

  get basename(): string {
    return this.#basename
  }

  set basename(value: string) {
    const { basename } = this
    if (value === basename) return
    this.#path = joinPath(this.dirname, value)
    this.#basename = value
    this.#follow(basename)
  }

  get dirname(): string {
    const end = this.#path.length - this.#basename.length
    const folder = this.#path.slice(0, end)
    // The slash belongs to a root: "/", "C:/".
    return /^(?:[A-Za-z]:)?\/$/.test(folder) ? folder : folder.slice(0, -1)
  }

  get parent(): TreeDir | undefined {
    return this.#parent?.deref()
  }

  isTreeFile(): this is TreeFile {
    return this.kind === 'file'
  }

  isTreeDir(): this is TreeDir {
    return this.kind === 'directory'
  }

  /** Removes the node from its folder; false when it was in none. */
  remove(): boolean {
    const { parent } = this
    if (parent?.children.get(this.basename) !== (this as unknown)) return false
    return parent!.detach(this.basename) !== undefined
  }

  serialize(): SerializedTreeNode {
    const { kind, path, basename, stats } = this
    return { kind, path, basename, ...(stats && { stats }) }
  }

  toJSON(): SerializedTreeNode {
    return this.serialize()
  }

  /** Called by the folder that adds or removes the node. */
  link(parent: WeakRef<TreeDir> | undefined): void {
    this.#parent = parent
  }

  /** Updates the paths of everything below. */
  protected repathChildren(): void {}

  #setPath(path: string): void {
    this.#path = path
    this.#basename = path.slice(path.lastIndexOf('/') + 1)
  }

  #follow(oldBasename: string): void {
    if (oldBasename !== this.#basename) this.parent?.repointChild(oldBasename, this as unknown as TreeNode)
    this.repathChildren()
  }
}

export class TreeFile extends Node {
  readonly kind = 'file'
}

export class TreeDir extends Node {
  readonly kind = 'directory'
  /** Children by basename, in display order. */
  readonly children = new Map<string, TreeNode>()
  /** Shared by all children. */
  readonly #self = new WeakRef<TreeDir>(this)

  get childCount(): number {
    return this.children.size
  }

  hasChild(basename: string): boolean {
    return this.children.has(basename)
  }

  /** Adds a node that is in no folder. It replaces a child of the same name. */
  attachChild<Child extends TreeNode>(child: Child): Child {
    this.children.get(child.basename)?.link(undefined)
    this.children.set(child.basename, child)
    child.link(this.#self)
    return child
  }

  detach(basename: string): TreeNode | undefined {
    const child = this.children.get(basename)
    this.children.delete(basename)
    child?.link(undefined)
    return child
  }

  /** Updates the map after a child was renamed. */
  repointChild(oldBasename: string, child: TreeNode): void {
    if (this.children.get(oldBasename) !== child) return
    this.children.delete(oldBasename)
    this.attachChild(child)
  }

  /** Finds a node by its absolute path, or by its path relative to this folder. */
  nodeFromPath(target: string): TreeNode | undefined {
    const path = toSlashes(target)
    if (path === this.path) return this
    const prefix = joinPath(this.path, '')
    if (!path.startsWith(prefix) && path.startsWith('/')) return undefined
    const relative = path.startsWith(prefix) ? path.slice(prefix.length) : path
    return relative
      .split('/')
      .filter(Boolean)
      .reduce<TreeNode | undefined>(
        (node, segment) => (node?.isTreeDir() ? node.children.get(segment) : undefined),
        this,
      )
  }

  /** Visits a folder before its contents, and stops as soon as the callback returns false. */
  walk(visit: (node: TreeNode, depth: number) => boolean | void): void {
    const walkOn = (node: TreeNode, depth: number): boolean => {
      if (visit(node, depth) === false) return false
      if (!node.isTreeDir()) return true
      for (const child of node.children.values()) if (!walkOn(child, depth + 1)) return false
      return true
    }
    walkOn(this, 0)
  }

  /** Sorts folders first, then by name. */
  sortChildren(): void {
    const sorted = [...this.children].sort(
      ([a, one], [b, other]) =>
        Number(one.kind === 'file') - Number(other.kind === 'file') || compareNames(a, b),
    )
    this.children.clear()
    for (const [basename, child] of sorted) this.children.set(basename, child)
  }

  override serialize(): SerializedTreeNode {
    const children = [...this.children].map(([basename, child]) => [basename, child.serialize()] as const)
    return { ...super.serialize(), children: Object.fromEntries(children) }
  }

  protected override repathChildren(): void {
    for (const [basename, child] of this.children) child.path = joinPath(this.path, basename)
  }
}

/** The watched folder itself. */
export class TreeDirRoot extends TreeDir {
  constructor(path: string) {
    super({ path })
  }
}

export type TreeNode = TreeFile | TreeDir

export function fromSerialized(form: SerializedTreeNode): TreeNode {
  return form.kind === 'file' ? new TreeFile(form) : fill(new TreeDir(form), form)
}

export function rootFromSerialized(form: SerializedTreeNode): TreeDirRoot {
  if (form.kind !== 'directory') {
    throw new Error('rootFromSerialized: expected directory at the top level')
  }
  const root = new TreeDirRoot(form.path)
  if (form.stats) root.stats = form.stats
  return fill(root, form)
}

function fill<Directory extends TreeDir>(directory: Directory, form: SerializedTreeNode): Directory {
  for (const child of Object.values(form.children ?? {})) directory.attachChild(fromSerialized(child))
  return directory
}

// ---- watching a folder ----------------------------------------------------------------------------------------

export const DirectoryTreeOptionsSchema = z.strictObject({
  /** Only files with one of these extensions, with or without the dot; none: all files. */
  extensions: z.array(z.string().min(1)).optional(),
  /** Hides what the folder's ".gitignore" names; default true. */
  respectGitignore: z.boolean().optional(),
  /** Leaves out folders such as "node_modules", whatever the folder's ".gitignore" says. */
  withoutPackages: z.boolean().optional(),
  includeHidden: z.boolean().optional(),
  /** Nodes have size and times, and changes to these are reported. */
  withStats: z.boolean().optional(),
  /** 1: only what lies directly in the folder. */
  maxDepth: z.int().positive().optional(),
  /** A folder that doesn't exist is an empty tree, which fills once it is created. */
  watchMissingRoot: z.boolean().optional(),
})
export type DirectoryTreeOptions = z.infer<typeof DirectoryTreeOptionsSchema>

export type TreeMutationEvent =
  | {
      type: 'added'
      path: string
      kind: 'file' | 'directory'
      basename: string
      parentPath: string
      stats?: TreeNodeStats
    }
  /** Includes everything below the path. */
  | { type: 'removed'; path: string }
  | { type: 'renamed'; oldPath: string; newPath: string; basename: string }
  | { type: 'updated'; path: string; stats: TreeNodeStats }
  /** The folder can no longer be watched, so this is the tree's last event. A page may request a new tree. */
  | { type: 'stopped'; message: string }

/** A change with its revision: the snapshot is revision 0, and each change has the next number. */
export interface TreeMutationPayload {
  treeId: string
  revision: number
  event: TreeMutationEvent
}
