import { readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

import { askProgram } from '@runtime/desktop/askProgram'
import { windowsProgram } from '@runtime/desktop/windowsProgram'

import { isNodeError } from '../../core/fs'

/** What the operating system says about proxies. */
interface SystemProxy {
  proxyUrl?: string
  /** The hosts that are reached directly, in the form of our own rules. */
  noProxy: string[]
  /** The address of a script that decides instead. */
  scriptUrl?: string
}

/** Nothing when the system has no proxy. */
export async function readSystemProxy(
  inherited: Readonly<Record<string, string | undefined>>,
): Promise<SystemProxy | undefined> {
  const read = { darwin: readMac, win32: readWindows }[process.platform as string]
  const proxy = read ? await read() : (fromEnvironment(inherited) ?? (await readLinuxDesktop()))
  if (!proxy || (!proxy.proxyUrl && !proxy.scriptUrl)) return undefined
  // No system sends the computer's talk with itself through a proxy, whatever its list says.
  return { ...proxy, noProxy: [...new Set([...proxy.noProxy, 'localhost', '127.0.0.0/8', '::1'])] }
}

/** Scheme and host in lower case; name and password stay as they are. */
function toProxyUrl(address: string, scheme = 'http'): string | undefined {
  const [, given = scheme, login = '', host = ''] =
    /^(?:([\w+.-]+):\/\/)?(?:(.*)@)?([^/]*)/.exec(address.trim()) ?? []
  if (!host) return undefined
  // The names say who resolves hosts, which we always leave to the proxy.
  const kind = given
    .toLowerCase()
    .replace(/^socks(5h)?$/, 'socks5')
    .replace('socks4a', 'socks4')
  const port = kind.startsWith('socks') && !/:\d+$/.test(host) ? ':1080' : ''
  return `${kind}://${login && `${login}@`}${host.toLowerCase()}${port}`
}

// ---- Linux ----------------------------------------------------------------------------------------------------

export function fromEnvironment(
  environment: Readonly<Record<string, string | undefined>>,
): SystemProxy | undefined {
  const read = (name: string) => environment[name]?.trim() || environment[name.toUpperCase()]?.trim()
  const address = read('https_proxy') ?? read('http_proxy') ?? read('all_proxy')
  const noProxy = (read('no_proxy') ?? '').split(/[,\s]+/).filter(Boolean)
  if (!address || noProxy.includes('*')) return undefined
  return { proxyUrl: toProxyUrl(address), noProxy: noProxy.map(withSubdomains) }
}

/** In these variables "example.com" means the hosts below it too. */
const withSubdomains = (entry: string) => (/^[a-z][\w-]*(\.[\w-]+)+$/i.test(entry) ? `.${entry}` : entry)

async function readLinuxDesktop(): Promise<SystemProxy | undefined> {
  if (/\bKDE\b/.test(process.env.XDG_CURRENT_DESKTOP ?? '')) {
    const folder = process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config')
    return fromKde(await readText(path.join(folder, 'kioslaverc')))
  }
  try {
    return fromGnome(await askProgram('gsettings', ['list-recursively', 'org.gnome.system.proxy']))
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined // A system without such settings.
    throw error
  }
}

async function readText(file: string): Promise<string> {
  try {
    return await readFile(file, 'utf8')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return ''
    throw error
  }
}

/** Lines such as "org.gnome.system.proxy.http host 'proxy.example'". */
export function fromGnome(text: string): SystemProxy | undefined {
  const values = new Map(
    [...text.matchAll(/^org\.gnome\.system\.proxy\.?(\w*) (\S+) (.*)$/gm)].map(
      ([, group, key, value = '']) => [`${group}.${key}`, value.replace(/^'(.*)'$/, '$1')],
    ),
  )
  const mode = values.get('.mode')
  if (mode === 'auto') return { noProxy: [], scriptUrl: values.get('.autoconfig-url') || undefined }
  if (mode !== 'manual') return undefined
  const server = (group: string) => {
    const host = values.get(`${group}.host`)
    return host ? `${host}:${values.get(`${group}.port`)}` : undefined
  }
  const noProxy = [...(values.get('.ignore-hosts') ?? '').matchAll(/'([^']+)'/g)].map(([, host]) => host!)
  return { ...firstServer(server), noProxy }
}

/** An INI file; addresses stand there as "http://proxy.example 8080". */
export function fromKde(text: string): SystemProxy | undefined {
  const [, section = ''] = /^\[Proxy Settings\]$([^[]*)/m.exec(text) ?? []
  const read = (key: string) => new RegExp(`^${key}(?:\\[\\$e\\])?=(.*)$`, 'm').exec(section)?.[1]?.trim()
  const [MANUAL, SCRIPT] = ['1', '2']
  if (read('ProxyType') === SCRIPT)
    return { noProxy: [], scriptUrl: read('Proxy Config Script') || undefined }
  if (read('ProxyType') !== MANUAL) return undefined
  const server = (group: string) => read(`${group}Proxy`)?.replace(/ (\d+)$/, ':$1')
  return { ...firstServer(server), noProxy: (read('NoProxyFor') ?? '').split(/[,\s]+/).filter(Boolean) }
}

/** Nearly all requests are encrypted, so what stands for these goes first. */
function firstServer(server: (group: string) => string | undefined): { proxyUrl?: string } {
  const web = server('https') || server('http')
  const socks = server('socks')
  return { proxyUrl: web ? toProxyUrl(web) : socks ? toProxyUrl(socks, 'socks5') : undefined }
}

// ---- macOS ----------------------------------------------------------------------------------------------------

const readMac = async (): Promise<SystemProxy | undefined> =>
  fromScutil(await askProgram('scutil', ['--proxy']))

/** Lines such as "  HTTPSProxy : proxy.example", and a list of exceptions. */
export function fromScutil(text: string): SystemProxy | undefined {
  const read = (key: string) => new RegExp(`^\\s*${key} : (.*)$`, 'm').exec(text)?.[1]?.trim()
  if (read('ProxyAutoConfigEnable') === '1')
    return { noProxy: [], scriptUrl: read('ProxyAutoConfigURLString') }
  const server = (group: string) => {
    const name = group.toUpperCase()
    return read(`${name}Enable`) === '1' ? `${read(`${name}Proxy`)}:${read(`${name}Port`)}` : undefined
  }
  const [, list = ''] = /ExceptionsList : <array> {([^}]*)}/.exec(text) ?? []
  const noProxy = [...list.matchAll(/^\s*\d+ : (.*)$/gm)].map(([, entry]) => toFullBlock(entry!.trim()))
  if (read('ExcludeSimpleHostnames') === '1') noProxy.push('<local>')
  return { ...firstServer(server), noProxy }
}

/** "169.254/16" stands for 169.254.0.0/16. */
function toFullBlock(entry: string): string {
  const [, address, length] = /^(\d+(?:\.\d+){0,2})(\/\d+)$/.exec(entry) ?? []
  return address ? [...address.split('.'), 0, 0, 0].slice(0, 4).join('.') + length : entry
}

// ---- Windows --------------------------------------------------------------------------------------------------

const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'

const readWindows = async (): Promise<SystemProxy | undefined> =>
  fromRegistry(await askProgram(windowsProgram('reg.exe'), ['query', INTERNET_SETTINGS]))

/** Lines such as "    ProxyServer    REG_SZ    http=one:80;https=two:80". */
export function fromRegistry(text: string): SystemProxy | undefined {
  // Other programs leave empty values behind, after which the next line must not be taken for one.
  const read = (key: string) => new RegExp(`^ *${key} +REG_\\w+ +(.*)$`, 'm').exec(text)?.[1]?.trim()
  const scriptUrl = read('AutoConfigURL')
  if (scriptUrl) return { noProxy: [], scriptUrl }
  if (Number(read('ProxyEnable')) !== 1) return undefined
  const servers = read('ProxyServer') ?? ''
  const server = (group: string) =>
    servers.includes('=')
      ? new RegExp(`(?:^|;)${group}=([^;]*)`).exec(servers)?.[1]
      : group === 'http'
        ? servers
        : ''
  return { ...firstServer(server), noProxy: (read('ProxyOverride') ?? '').split(';').filter(Boolean) }
}
