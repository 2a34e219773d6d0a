import { describe, expect, it } from 'vitest'

import { fromSerialized, rootFromSerialized, TreeDir, TreeDirRoot, TreeFile, type TreeNode } from '.'

const root = () => new TreeDirRoot('/n')
const file = (path: string) => new TreeFile({ path })
const folder = (path: string) => new TreeDir({ path })
const pathsIn = (directory: TreeDir) => {
  const paths: string[] = []
  directory.walk((node) => void paths.push(node.path))
  return paths
}

describe('a tree of files', () => {
  it('renames a folder with everything below it', () => {
    const top = root()
    const a = top.attachChild(folder('/n/a'))
    top.attachChild(file('/n/z.md'))
    a.attachChild(folder('/n/a/deep')).attachChild(file('/n/a/deep/x.md'))
    a.path = '\\n\\b'
    expect(pathsIn(top)).toEqual(['/n', '/n/z.md', '/n/b', '/n/b/deep', '/n/b/deep/x.md'])
    a.basename = 'c'
    expect([top.hasChild('b'), a.path, a.dirname]).toEqual([false, '/n/c', '/n'])
    expect(top.nodeFromPath('/n/c/deep/x.md')?.dirname).toBe('/n/c/deep')
  })

  it('gives a taken name to the newcomer', () => {
    const top = root()
    const old = top.attachChild(file('/n/a'))
    top.attachChild(file('/n/b'))
    const next = top.attachChild(file('/n/a'))
    expect([...top.children.values()]).toEqual([next, top.nodeFromPath('b')])
    expect([old.parent, old.remove(), top.remove(), next.parent === top]).toEqual([
      undefined,
      false,
      false,
      true,
    ])
    top.children.get('b')!.basename = 'a'
    expect([next.parent, top.childCount]).toEqual([undefined, 1])
    expect([top.nodeFromPath('a')!.remove(), top.childCount]).toEqual([true, 0])
  })

  it('finds nodes by absolute and relative paths', () => {
    const top = root()
    const sub = top.attachChild(folder('/n/sub'))
    const note = sub.attachChild(file('/n/sub/file.md'))
    const cases: [string, TreeNode | undefined][] = [
      ['/n', top],
      ['', top],
      ['\\n\\sub', sub],
      ['sub/file.md', note],
      ['sub//file.md', note],
      ['sub/file.md/x', undefined],
      ['/elsewhere/x', undefined],
      ['/nn', undefined],
    ]
    for (const [path, node] of cases) expect(top.nodeFromPath(path), path).toBe(node)
  })

  it('sorts as people do, folders first, and walks until told to stop', () => {
    const top = root()
    for (const name of ['b', 'A', 'file10', 'file2']) top.attachChild(file(`/n/${name}`))
    top.attachChild(folder('/n/z'))
    top.sortChildren()
    expect([...top.children.keys()]).toEqual(['z', 'A', 'b', 'file2', 'file10'])
    let visited = 0
    top.walk(() => (visited += 1) < 2)
    expect(visited).toBe(2)
  })

  it('travels as plain data, whatever the files are called', () => {
    const top = new TreeDirRoot('C:\\')
    top.attachChild(folder('C:\\sub')).attachChild(file('C:\\sub\\__proto__'))
    top.attachChild(new TreeFile({ path: 'C:/a', stats: { mtime: 1, birthtime: 2 } }))
    const copy = rootFromSerialized(JSON.parse(JSON.stringify(top)))
    expect(pathsIn(copy)).toEqual(['C:/', 'C:/sub', 'C:/sub/__proto__', 'C:/a'])
    expect(copy.nodeFromPath('a')!.stats).toEqual({ mtime: 1, birthtime: 2 })
    expect(() => rootFromSerialized({ kind: 'file', path: '/a' })).toThrow(
      'rootFromSerialized: expected directory at the top level',
    )
    expect(fromSerialized({ kind: 'directory', path: '/a' }).isTreeDir()).toBe(true)
  })
})
