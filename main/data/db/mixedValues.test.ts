import { expect, it } from 'vitest'

import { holdsSecretAddress, holdsSecretArgument } from './mixedValues'

it('seals command lines and addresses that hold a secret, and no others', () => {
  const plain = [
    ['server.js', '--folder', '/home/ada/Documents/2026 taxes'],
    ['-y', '@modelcontextprotocol/server-filesystem@2026.1.14', 'C:\\Users\\Ada\\Desktop'],
    ['-y', 'mcp-auth-helper', '--port=8080', '-p', '3000', '--transport', 'stdio'],
    ['run', '--rm', '-i', '-v', '/home/ada/notes:/notes', 'ghcr.io/example/notes-server:latest'],
  ]
  const secret = [
    ['--api-key', 'abc'],
    ['--password=rose'],
    ['-p', 'rose'],
    ['-e', 'MYSQL_PWD=rose'],
    ['--header', 'Authorization: Bearer abc'],
    ['{"apiKey": "abc"}'],
    ['postgresql://ada:rose@localhost/shop'],
    ['a8Kd93jfLs0Qm2Xz'],
    ['mcp-remote', 'https://mcp.example/a8Kd93jfLs0Qm2Xz/sse'],
  ]
  const sealed = [...plain, ...secret].filter((args) => holdsSecretArgument(JSON.stringify(args)))
  expect(sealed).toEqual(secret)
  const addresses = ['https://mcp.example/sse', 'https://mcp.example/?key=abc', 'mcp.example/abc']
  expect(addresses.filter((address) => holdsSecretAddress(JSON.stringify(address)))).toEqual(
    addresses.slice(1),
  )
})
