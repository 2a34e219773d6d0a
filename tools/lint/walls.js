import { readdirSync } from 'node:fs'
import path from 'node:path'

const root = path.resolve(import.meta.dirname, '../..')

/** Which top folders a file of each top folder may import from, besides its own. */
const MAY_IMPORT = {
  runtime: [],
  shared: [],
  main: ['runtime', 'shared', 'resources', 'migrations'],
  bridge: ['shared'],
  renderer: ['shared'],
}
const WITHOUT_NODE = ['shared', 'renderer', 'bridge']

/**
 * The floors of a top folder, from the ground up. A room imports from the floors below its own, not from above nor
 * from its neighbours; folders that stand in one string are one room. In main/, every folder that isn't named here is
 * a capability and stands on the top floor. Files that lie directly in the top folder know everybody.
 */
const FLOORS = {
  main: [['core'], ['data'], ['services'], ['files', 'web'], ['ai']],
  renderer: [
    ['styles'],
    ['services i18n'],
    ['hooks'],
    ['components/kit assets'],
    ['command'],
    ['components'],
    ['conversation'],
    ['shell'],
    ['pages'],
    ['windows'],
  ],
}

/** @param {string} file Relative to the repository. */
function placeOf(file) {
  const [top, first, second] = file.split('/')
  const isHere = (folder) => folder === `${first}/${second}` || folder === first
  const rooms = FLOORS[top].flatMap((names, floor) => names.map((name) => ({ name, floor })))
  return rooms.find(({ name }) => name.split(' ').some(isHere)) ?? { name: first, floor: FLOORS[top].length }
}

/** @param {string} file @param {string} specifier The imported file, relative to the repository. */
function targetOf(file, specifier) {
  const alias = /^@((?:runtime|main|shared|renderer|tests)(?:\/.*)?)$/.exec(specifier)
  if (alias) return alias[1]
  if (!specifier.startsWith('.')) return null
  return path.relative(root, path.resolve(path.dirname(file), specifier)).replaceAll(path.sep, '/')
}

const walls = {
  create(context) {
    const file = context.filename
    const source = path.relative(root, file).replaceAll(path.sep, '/')
    const [home] = source.split('/')
    const allowed = MAY_IMPORT[home]
    if (!allowed || /\.test\.tsx?$/.test(file)) return {}
    const hasFloor = home in FLOORS && source.split('/').length > 2
    const check = (node) => {
      const specifier = node.source?.value
      if (typeof specifier !== 'string') return
      if (specifier.startsWith('node:') && WITHOUT_NODE.includes(home)) {
        context.report({
          node,
          message: `${home}/ runs in pages too: no Node.js modules here (${specifier}).`,
        })
      }
      const target = targetOf(file, specifier)
      if (!target) return
      const [targetHome] = target.split('/')
      if (targetHome !== home) {
        if (!allowed.includes(targetHome)) {
          context.report({ node, message: `${home}/ must not import from ${targetHome}/ (${specifier}).` })
        }
        return
      }
      if (!hasFloor) return
      const here = placeOf(source)
      const there = placeOf(target)
      if (there.name !== here.name && there.floor >= here.floor) {
        context.report({
          node,
          message: `${home}/${here.name} must not know ${home}/${there.name}, which isn't below it (${specifier}).`,
        })
      }
    }
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    }
  },
}

/** For Windows and macOS "Keys.tsx" and "keys.ts" are both "./Keys": an import gets the wrong one, and nothing builds. */
const names = {
  create(context) {
    const { dir, name } = path.parse(context.filename)
    const isTwin = (other) => other !== name && other.toLowerCase() === name.toLowerCase()
    const scripts = readdirSync(dir).filter((file) => /\.[jt]sx?$/.test(file))
    const twin = scripts.find((file) => isTwin(path.parse(file).name))
    const message = `Windows and macOS can't tell the name from that of ${twin} beside it.`
    return { Program: (node) => twin && context.report({ node, message }) }
  },
}

export default { meta: { name: 'vorelith' }, rules: { walls, names } }
