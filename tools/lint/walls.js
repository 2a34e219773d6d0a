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

/** @param {string} file @param {string} specifier */
function topFolderOf(file, specifier) {
  const alias = /^@(runtime|main|shared|renderer|tests)(\/|$)/.exec(specifier)
  if (alias) return alias[1]
  if (!specifier.startsWith('.')) return null
  return path.relative(root, path.resolve(path.dirname(file), specifier)).split(path.sep)[0]
}

const walls = {
  create(context) {
    const file = context.filename
    const [home] = path.relative(root, file).split(path.sep)
    const allowed = MAY_IMPORT[home]
    if (!allowed || /\.test\.tsx?$/.test(file)) return {}
    const check = (node) => {
      const specifier = node.source?.value
      if (typeof specifier !== 'string') return
      if (specifier.startsWith('node:') && WITHOUT_NODE.includes(home)) {
        context.report({
          node,
          message: `${home}/ runs in pages too: no Node.js modules here (${specifier}).`,
        })
      }
      const target = topFolderOf(file, specifier)
      if (target && target !== home && !allowed.includes(target)) {
        context.report({ node, message: `${home}/ must not import from ${target}/ (${specifier}).` })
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

export default { meta: { name: 'vorelith' }, rules: { walls } }
