import {
  chmodSync,
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, it, vi } from 'vitest'

import type { Db } from './connection'
import { testFolder } from './testDatabase'

const platform = vi.hoisted(() => ({ isMac: false, isWin: false }))
vi.mock('../../core/platform', async (original) => ({
  ...(await original<object>()),
  get isMac() {
    return platform.isMac
  },
  get isWin() {
    return platform.isWin
  },
}))

const SECRET = 'sk-0123456789-very-secret'

/** Opens a database as a program does that has just started: it knows no keys yet. */
async function start(folder: string) {
  vi.resetModules()
  const { testDatabase } = await import('./testDatabase')
  const schema = await import('./schema')
  const keys = await import('./secretKeys')
  const db: Db = testDatabase(join(folder, 'data.sqlite'))
  const carried = await import('./carriedKeys')
  const preferences = await import('./preferences')
  return { db, schema, ...keys, carried, preferences, read: () => readSecrets(db, schema) }
}

type Schema = typeof import('./schema')

const SECRETS = {
  apiKeys: [{ id: '1', key: SECRET, isEnabled: true }],
  authConfig: { type: 'api-key-aws' as const, region: SECRET },
  extraHeaders: { Authorization: SECRET },
  endpointConfigs: { 'openai-chat-completions': { baseUrl: `https://ai.example/${SECRET}-4f5a6b7c8d9e/v1` } },
  env: { TOKEN: SECRET },
  headers: { Authorization: SECRET },
  baseUrl: `https://mcp.example.com/?key=${SECRET}`,
  registryUrl: `https://me:${SECRET}@packages.example`,
  args: ['--key', SECRET],
  envVars: { TOKEN: SECRET },
  config: { bot_token: SECRET },
}

function writeSecrets(db: Db, schema: Schema): void {
  const { apiKeys, authConfig, extraHeaders, endpointConfigs, envVars, config } = SECRETS
  const { env, headers, baseUrl, registryUrl, args } = SECRETS
  const orderKey = 'a0'
  const providerSettings = { notes: 'plain', extraHeaders }
  db.insert(schema.userProviderTable)
    .values({ providerId: 'p', name: 'P', orderKey, apiKeys, authConfig, providerSettings, endpointConfigs })
    .run()
  db.insert(schema.mcpServerTable).values({ name: 'M', env, headers, baseUrl, registryUrl, args }).run()
  db.insert(schema.agentTable)
    .values({
      type: 'claude-code',
      name: 'A',
      orderKey,
      configuration: { avatar: 'plain', env_vars: envVars },
    })
    .run()
  db.insert(schema.agentChannelTable)
    .values({ type: 'slack', name: 'C', workspace: { type: 'system' }, config })
    .run()
}

function readSecrets(db: Db, schema: Schema) {
  const { apiKeys, authConfig, providerSettings, endpointConfigs } = db
    .select()
    .from(schema.userProviderTable)
    .get()!
  const { env, headers, baseUrl, registryUrl, args } = db.select().from(schema.mcpServerTable).get()!
  const { configuration } = db.select().from(schema.agentTable).get()!
  const { config } = db.select().from(schema.agentChannelTable).get()!
  expect([providerSettings?.notes, configuration?.avatar]).toEqual(['plain', 'plain'])
  const extraHeaders = providerSettings?.extraHeaders
  const envVars = configuration?.env_vars
  const server = { env, headers, baseUrl, registryUrl, args }
  return { apiKeys, authConfig, extraHeaders, endpointConfigs, ...server, envVars, config }
}

const LOST = {
  apiKeys: [],
  authConfig: null,
  extraHeaders: undefined,
  endpointConfigs: null,
  env: null,
  headers: null,
  baseUrl: null,
  registryUrl: null,
  args: null,
  envVars: undefined,
  config: {},
}

const NEW_KEY = { id: '2', key: 'sk-new', isEnabled: true }

/** Adds a key, and writes back all the rest as it was read. */
function writeAsRead(db: Db, schema: Schema): void {
  const { userProviderTable, mcpServerTable, agentTable, agentChannelTable } = schema
  const { apiKeys, authConfig, providerSettings, endpointConfigs } = db
    .select()
    .from(userProviderTable)
    .get()!
  const keys = [...(apiKeys ?? []), NEW_KEY]
  db.update(userProviderTable).set({ apiKeys: keys, authConfig, providerSettings, endpointConfigs }).run()
  const { env, headers, baseUrl, registryUrl, args } = db.select().from(mcpServerTable).get()!
  db.update(mcpServerTable).set({ env, headers, baseUrl, registryUrl, args }).run()
  const { configuration } = db.select().from(agentTable).get()!
  db.update(agentTable).set({ configuration }).run()
  const { config } = db.select().from(agentChannelTable).get()!
  db.update(agentChannelTable).set({ config }).run()
}

const bytesIn = (folder: string, name: RegExp) =>
  readdirSync(folder)
    .filter((file) => name.test(file))
    .map((file) => readFileSync(join(folder, file), 'latin1'))
    .join()

let folder: string
beforeEach(() => {
  folder = testFolder()
})

it('keeps every secret out of the bytes of the database and gives it back after a restart', async () => {
  const { db, schema, preferences } = await start(folder)
  writeSecrets(db, schema)
  preferences.writePreference(db, 'data.backup.webdav.host', `me:${SECRET}@dav.example`)
  const endpointConfigs = { 'openai-chat-completions': { baseUrl: `ai.example/${SECRET}` } }
  db.insert(schema.userProviderTable)
    .values({ providerId: 'q', name: 'Q', orderKey: 'a1', endpointConfigs })
    .run()
  expect(bytesIn(folder, /./)).toContain('plain')
  expect(bytesIn(folder, /./)).not.toContain(SECRET)
  expect(statSync(join(folder, 'secret-keys.json')).mode & 0o077).toBe(0)
  expect((await start(folder)).read()).toEqual(SECRETS)
})

it('hides the keys of services in texts, but no word that a service of this computer takes for one', async () => {
  const { db, schema } = await start(folder)
  const { hideSecrets } = await import('@shared/utils/hideSecrets')
  const keys = ['ollama', 'lm-studio', '123456', 'k7Qz-09b'].map((key) => ({ id: key, key, isEnabled: true }))
  db.insert(schema.userProviderTable)
    .values({ providerId: 'p', name: 'P', orderKey: 'a0', apiKeys: keys })
    .run()
  expect(hideSecrets('ollama or lm-studio with 123456 and k7Qz-09b')).toBe(
    'ollama or lm-studio with 123456 and ***',
  )
})

it('seals the addresses that an older version kept readable', async () => {
  const { db, schema, preferences } = await start(folder)
  db.insert(schema.mcpServerTable).values({ name: 'M' }).run()
  const { baseUrl, registryUrl, args, endpointConfigs } = SECRETS
  const address = `https://me:${SECRET}@dav.example/`
  db.$client
    .prepare('UPDATE mcp_server SET base_url = json_quote(?), registry_url = json_quote(?), args = ?')
    .run(baseUrl, registryUrl, JSON.stringify(args))
  db.insert(schema.userProviderTable).values({ providerId: 'p', name: 'P', orderKey: 'a0' }).run()
  db.$client.prepare('UPDATE user_provider SET endpoint_configs = ?').run(JSON.stringify(endpointConfigs))
  const insert = db.$client.prepare(
    "INSERT INTO preference (scope, key, value, created_at, updated_at) VALUES ('default', ?, json_quote(?), 0, 0)",
  )
  insert.run('data.backup.webdav.host', address)
  insert.run('data.backup.s3.access_key_id', SECRET)
  new (await import('./seeds/secrets')).AddressSealer().run(db)
  expect(db.select().from(schema.mcpServerTable).get()).toMatchObject({ baseUrl, registryUrl, args })
  expect(db.select().from(schema.userProviderTable).get()).toMatchObject({ endpointConfigs })
  expect(preferences.readPreference(db, 'data.backup.webdav.host')).toBe(address)
  expect(preferences.readPreference(db, 'data.backup.s3.access_key_id')).toBe(SECRET)
  const stored = ['mcp_server', 'user_provider', 'preference'].map((table) =>
    db.$client.prepare(`SELECT * FROM ${table}`).all(),
  )
  expect(JSON.stringify(stored)).toContain('sealed:')
  expect(JSON.stringify(stored)).not.toContain(SECRET)
})

it('reads a secret as empty when its key is lost or it was moved to another place', async () => {
  const { db, schema } = await start(folder)
  writeSecrets(db, schema)
  db.$client.exec('UPDATE mcp_server SET env = headers')
  expect(db.select().from(schema.mcpServerTable).get()).toMatchObject({ env: null, headers: SECRETS.headers })

  writeFileSync(join(folder, 'secret-keys.json'), '{ damaged')
  const later = await start(folder)
  expect(later.read()).toEqual(LOST)
  later.db.update(later.schema.mcpServerTable).set({ env: SECRETS.env }).run()
  expect((await start(folder)).read()).toEqual({ ...LOST, env: SECRETS.env })
})

it('keeps the secrets that nobody could read, whatever is written in their place', async () => {
  const { db, schema, preferences } = await start(folder)
  writeSecrets(db, schema)
  preferences.writePreference(db, 'feature.code_cli.tools', { first: SECRET })
  const [file, aside] = ['secret-keys.json', 'aside'].map((name) => join(folder, name)) as [string, string]
  renameSync(file, aside)
  const later = await start(folder)
  expect(later.read()).toEqual(LOST)
  writeAsRead(later.db, later.schema)
  later.preferences.writePreference(later.db, 'feature.code_cli.tools', { second: SECRET })
  expect(later.read()).toEqual({ ...LOST, apiKeys: [NEW_KEY] })

  renameSync(aside, file)
  const last = await start(folder)
  expect(last.read()).toEqual(SECRETS)
  expect(last.preferences.readPreference(last.db, 'feature.code_cli.tools')).toEqual({ first: SECRET })
})

it('takes an address without a key for one that nobody could read', async () => {
  const { db, schema, preferences } = await start(folder)
  writeSecrets(db, schema)
  preferences.writePreference(db, 'data.backup.webdav.host', `https://me:${SECRET}@dav.example/`)
  rmSync(join(folder, 'secret-keys.json'))
  const later = await start(folder)
  const endpointConfigs = { 'openai-chat-completions': { baseUrl: 'https://new.example/v1' } }
  later.db.update(later.schema.userProviderTable).set({ endpointConfigs }).run()
  later.preferences.writePreference(later.db, 'data.backup.webdav.host', 'https://new.example/')
  const expectNew = ({ db, read, preferences }: typeof later) => {
    expect(read().endpointConfigs).toEqual(endpointConfigs)
    expect(preferences.readPreference(db, 'data.backup.webdav.host')).toBe('https://new.example/')
  }
  expectNew(later)
  expectNew(await start(folder))
})

it('seals nothing with a key that the disk did not take', async () => {
  const { db, schema } = await start(folder)
  const inTheWay = join(folder, 'secret-keys.json')
  mkdirSync(inTheWay)
  expect(() => writeSecrets(db, schema)).toThrow('EISDIR')
  rmdirSync(inTheWay)
  writeSecrets(db, schema)
  expect((await start(folder)).read()).toEqual(SECRETS)
})

it('does not start without the keys when their file is there and can not be read', async () => {
  const { db, schema } = await start(folder)
  writeSecrets(db, schema)
  const [file, aside] = ['secret-keys.json', 'aside'].map((name) => join(folder, name)) as [string, string]
  renameSync(file, aside)
  mkdirSync(file)
  await expect(start(folder)).rejects.toThrow('EISDIR')
  rmdirSync(file)
  renameSync(aside, file)
  expect((await start(folder)).read()).toEqual(SECRETS)
})

it('carries the keys in a backup, sealed with the passphrase', async () => {
  const { db, schema, carried } = await start(folder)
  writeSecrets(db, schema)
  db.$client.pragma('wal_checkpoint(TRUNCATE)')
  const [backup, elsewhere] = [join(folder, 'backup.sqlite'), testFolder()]
  copyFileSync(join(folder, 'data.sqlite'), backup)
  await carried.carrySecretKeys(backup, 'open sesame')
  const [{ key }] = JSON.parse(readFileSync(join(folder, 'secret-keys.json'), 'utf8'))
  expect(bytesIn(folder, /^backup/)).not.toContain(key)
  expect(carried.needsPassphrase(backup)).toBe(false)

  copyFileSync(backup, join(elsewhere, 'data.sqlite'))
  const restored = await start(elsewhere)
  expect(restored.carried.needsPassphrase(backup)).toBe(true)
  expect(await restored.carried.receiveSecretKeys(backup, 'open barley')).toBe(false)
  expect(await restored.carried.receiveSecretKeys(backup, 'open sesame')).toBe(true)
  expect(restored.read()).toEqual(SECRETS)
  restored.db.$client.close()
  expect((await start(elsewhere)).read()).toEqual(SECRETS)
})

describe.skipIf(process.platform === 'win32')('where the system has a key store', () => {
  const clearKey = () => JSON.parse(readFileSync(join(folder, 'secret-keys.json'), 'utf8'))[0].key

  /** Speaks as the keychain's own program does. */
  function installKeychain(script: string): void {
    const program = join(folder, 'security')
    writeFileSync(program, `#!/bin/sh\nstore='${folder}/keychain'\n${script}`)
    chmodSync(program, 0o700)
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    platform.isMac = true
  }
  beforeEach(() => () => {
    platform.isMac = false
    vi.unstubAllEnvs()
    vi.useRealTimers()
  })

  it('moves the key there, and a secret waits for the answer that is on its way', async () => {
    installKeychain(`echo "$1" >> "$store.calls"
    case "$1" in
      -i) read -r line; echo "\${line##* }" > "$store" ;;
      find-generic-password) cat "$store" ;;
    esac`)
    const { db, schema } = await start(folder)
    writeSecrets(db, schema)
    expect(clearKey()).toEqual(expect.any(String))
    // Two programs run one after the other, which a busy machine may take seconds to start.
    await vi.waitFor(() => expect(clearKey()).toBeUndefined())
    expect((await start(folder)).read()).toEqual(SECRETS)
    const [, ...questions] = readFileSync(join(folder, 'keychain.calls'), 'utf8').trim().split('\n')
    expect(questions).toEqual(['find-generic-password', 'find-generic-password'])
  })

  it('asks a store again that was silent, and loses nothing that was written meanwhile', async () => {
    installKeychain(`test -e "$store.locked" && exit 1
    case "$1" in
      -i) read -r line; set -- $line; eval key=\\$$#; echo "$key" > "$store.$6" ;;
      find-generic-password) cat "$store.$5" ;;
    esac`)
    const { db, schema } = await start(folder)
    writeSecrets(db, schema)
    await vi.waitFor(() => expect(clearKey()).toBeUndefined())

    const lock = join(folder, 'keychain.locked')
    writeFileSync(lock, '')
    const later = await start(folder)
    const heard = vi.fn()
    later.onSecretsReturn(heard)
    expect(later.read()).toEqual(LOST)
    writeAsRead(later.db, later.schema)
    rmSync(lock)
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
    const all = { ...SECRETS, apiKeys: [NEW_KEY, ...SECRETS.apiKeys] }
    await vi.waitFor(() => expect(later.read()).toEqual(all))
    expect(heard).toHaveBeenCalledOnce()
    expect((await start(folder)).read()).toEqual(all)
  })

  it('leaves the key in its file when the store does not give it back', async () => {
    installKeychain('exit 1')
    const { db, schema } = await start(folder)
    writeSecrets(db, schema)
    expect((await start(folder)).read()).toEqual(SECRETS)
    expect(clearKey()).toEqual(expect.any(String))
  })

  it('tells why the store refuses a key, but not the key', async () => {
    installKeychain('echo "It is locked" >&2; cat >&2; exit 1')
    const { systemKeyStore } = await import('./keyStore')
    const refusal = await systemKeyStore()!.keep('id', SECRET).catch(String)
    expect(refusal).toContain('It is locked')
    expect(refusal).not.toContain(SECRET)
  })
})
