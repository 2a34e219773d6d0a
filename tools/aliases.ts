import path from 'node:path'

/** `@main/x` is main/x everywhere: the same names as the `paths` of tsconfig.json. */
export const aliases = [
  {
    find: /^@(runtime|main|shared|renderer|tests)(?=\/|$)/,
    replacement: `${path.resolve(import.meta.dirname, '..')}/$1`,
  },
]
