/** An `import` of it also loads Node.js's own fetch client, and the browser would start 45 ms later. */
export const http = process.getBuiltinModule('node:http')

export const loadHttps = () => process.getBuiltinModule('node:https')
