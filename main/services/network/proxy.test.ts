import { describe, expect, it, vi } from 'vitest'

import { ProxyBypassRuleMatcher } from './proxy/bypassRules'
import { normalizeProxyEndpoint } from './proxy/endpoint'
import { buildNodeProxyEnvironment, getNodeProxyConfigFromEnvironment } from './proxy/environment'
import { resolveProxyConfig } from './proxyConfig'
import { parseAnswer } from './ProxyScript'
import { fromEnvironment, fromGnome, fromKde, fromRegistry, fromScutil } from './systemProxy'

it.each([
  ['*.example.com', 'https://example.com https://a.b.example.com', 'https://badexample.com'],
  ['.example.com', 'https://EXAMPLE.com', 'https://example.org'],
  ['example.com', 'https://example.com', 'https://a.example.com'],
  ['https://example.com', 'https://example.com', 'http://example.com'],
  [
    'example.com:443',
    'https://example.com https://example.com:443',
    'https://example.com:8443 http://example.com',
  ],
  ['api-*.corp', 'http://api-1.corp http://api-a.b.corp', 'http://api.corp'],
  ['10.0.0.0/8', 'http://10.1.2.3', 'http://11.1.2.3 http://ten.corp http://[::a01:203]'],
  ['[fd00::/8]', 'http://[fd12::1]', 'http://[fe80::1] http://10.0.0.1'],
  ['192.168.*.*', 'http://192.168.4.20', 'http://192.169.1.1'],
  ['192.168.*', 'http://192.168.4.20', 'http://192.169.1.1'],
  ['::1', 'http://[::1] http://[::1]:8080', 'http://[::2]'],
  ['[::1]:8080', 'http://[::1]:8080', 'http://[::1]'],
  ['127.0.0.1:80', 'http://127.0.0.1', 'http://127.0.0.1:81'],
  [
    '<local>',
    'http://server http://localhost:1 http://a.localhost http://127.0.0.1',
    'http://server.corp http://10.1.1.1',
  ],
])('the rule %s bypasses %s and not %s', (rule, direct, proxied) => {
  const matcher = new ProxyBypassRuleMatcher([rule])
  expect(direct.split(' ').filter((address) => !matcher.isByPass(address))).toEqual([])
  expect(proxied.split(' ').filter((address) => matcher.isByPass(address))).toEqual([])
})

it('leaves out what is no rule, and bypasses no address that is none', () => {
  const logger = { warn: vi.fn(), error: vi.fn() }
  const matcher = new ProxyBypassRuleMatcher(['localhost', ' ', 'https://'], logger)
  expect(logger.warn.mock.calls).toEqual([
    [expect.stringContaining('rule:  ')],
    ['Skipping invalid proxy bypass rule: https://'],
  ])
  expect([matcher.isByPass('http://localhost'), matcher.isByPass('nonsense', logger)]).toEqual([true, false])
  expect(logger.error).toHaveBeenCalledOnce()
})

it.each([
  ['http://Ann:P%40ss@Proxy.Corp:8080/x', { kind: 'http', displayOrigin: 'http://proxy.corp:8080' }],
  ['socks4://proxy:1080', { kind: 'socks', version: 4, host: 'proxy', port: 1080 }],
  ['socks://Ann:P%40ss@[::1]:1', { version: 5, host: '::1', userId: 'Ann', password: 'P@ss' }],
  ['socks5://proxy', 'SOCKS proxy URL must include a valid port'],
  ['ftp://proxy', 'Unsupported proxy protocol: ftp:'],
  ['proxy', 'Invalid URL'],
])('the address %s', (address, expected) => {
  if (typeof expected === 'string') expect(() => normalizeProxyEndpoint(address)).toThrow(expected)
  else expect(normalizeProxyEndpoint(address)).toMatchObject(expected)
})

describe('child processes', () => {
  it('learn the proxy from the variables that programs know', () => {
    const rules = { proxyRules: ' http://proxy:1 ', proxyBypassRules: 'localhost; ,*.corp' }
    const environment = buildNodeProxyEnvironment(rules)
    expect(environment).toMatchObject({ NO_PROXY: 'localhost,*.corp,.corp', https_proxy: 'http://proxy:1' })
    expect(Object.keys(environment)).toHaveLength(11)
    expect(getNodeProxyConfigFromEnvironment(environment)).toEqual({
      proxyRules: 'http://proxy:1',
      proxyBypassRules: 'localhost,*.corp',
    })
    const socks = Object.keys(buildNodeProxyEnvironment({ proxyRules: 'socks5://proxy:1' }))
    expect(socks.filter((key) => !key.startsWith('ZENTRI')).toSorted()).toEqual([
      'ALL_PROXY',
      'SOCKS_PROXY',
      'all_proxy',
      'socks_proxy',
    ])
    expect(buildNodeProxyEnvironment({ proxyRules: ' ' })).toEqual({})
    expect(getNodeProxyConfigFromEnvironment({ HTTPS_PROXY: 'http://p', ALL_PROXY: ' ' })).toEqual({
      proxyRules: 'http://p',
    })
  })
})

it.each([
  [{ mode: 'none', url: 'http://p', bypassRules: '' }, { mode: 'direct' }],
  [{ mode: 'custom', url: '', bypassRules: 'a' }, { mode: 'direct' }],
  [
    { mode: 'custom', url: 'http://p', bypassRules: 'a' },
    { mode: 'fixed_servers', proxyRules: 'http://p', proxyBypassRules: 'a' },
  ],
  [{ mode: 'odd', url: 'http://p', bypassRules: 'a' }, { mode: 'system' }],
])('the settings %o mean %o', (preferences, config) => {
  expect(resolveProxyConfig(preferences)).toEqual(config)
})

describe("the system's proxy", () => {
  it('comes from the environment, name and password as they are', () => {
    expect(
      fromEnvironment({
        HTTPS_PROXY: 'HTTP://Ann:SeCret@Proxy.Corp:3128/',
        no_proxy: 'corp.example, 10.0.0.0/8',
      }),
    ).toEqual({
      proxyUrl: 'http://Ann:SeCret@proxy.corp:3128',
      noProxy: ['.corp.example', '10.0.0.0/8'],
    })
    expect(fromEnvironment({ all_proxy: 'socks5h://proxy' })?.proxyUrl).toBe('socks5://proxy:1080')
    expect([fromEnvironment({}), fromEnvironment({ http_proxy: 'p:1', no_proxy: '*' })]).toEqual([
      undefined,
      undefined,
    ])
  })

  it('comes from GNOME', () => {
    const text = `org.gnome.system.proxy autoconfig-url 'http://wpad/x.pac'
org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
org.gnome.system.proxy.http host 'proxy.corp'
org.gnome.system.proxy.http port 8080`
    expect(fromGnome(text)).toEqual({
      proxyUrl: 'http://proxy.corp:8080',
      noProxy: ['localhost', '10.0.0.0/8'],
    })
    expect(fromGnome(text.replace("'manual'", "'auto'"))?.scriptUrl).toBe('http://wpad/x.pac')
    expect(fromGnome(text.replace("'manual'", "'none'"))).toBeUndefined()
  })

  it('comes from KDE', () => {
    const text = `[Other]
ProxyType=0
[Proxy Settings]
NoProxyFor=localhost,.corp
Proxy Config Script=http://wpad/x.pac
ProxyType=1
httpProxy=http://web 8080
httpsProxy=
socksProxy=socks://socks 1080
[More]`
    expect(fromKde(text)).toEqual({ proxyUrl: 'http://web:8080', noProxy: ['localhost', '.corp'] })
    expect(fromKde(text.replace('ProxyType=1', 'ProxyType=2'))?.scriptUrl).toBe('http://wpad/x.pac')
    expect(fromKde('')).toBeUndefined()
  })

  it('comes from macOS', () => {
    const text = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  ExcludeSimpleHostnames : 1
  HTTPEnable : 0
  HTTPSEnable : 0
  ProxyAutoConfigEnable : 0
  ProxyAutoConfigURLString : http://wpad/x.pac
  SOCKSEnable : 1
  SOCKSPort : 1080
  SOCKSProxy : socks.corp
}`
    expect(fromScutil(text)).toEqual({
      proxyUrl: 'socks5://socks.corp:1080',
      noProxy: ['*.local', '169.254.0.0/16', '<local>'],
    })
    expect(fromScutil(text.replace('ConfigEnable : 0', 'ConfigEnable : 1'))?.scriptUrl).toBe(
      'http://wpad/x.pac',
    )
    expect(fromScutil('<dictionary> {\n}')?.proxyUrl).toBeUndefined()
  })

  it('comes from Windows', () => {
    const text = (server: string, more = '') =>
      `\r\nHKEY_CURRENT_USER\\Software\r\n    ProxyEnable    REG_DWORD    0x1\r\n    ProxyServer    REG_SZ    ${server}\r\n    ProxyOverride    REG_SZ    *.corp;192.168.*;<local>\r\n${more}`
    const noProxy = ['*.corp', '192.168.*', '<local>']
    expect(fromRegistry(text('proxy:8080'))).toEqual({ proxyUrl: 'http://proxy:8080', noProxy })
    expect(fromRegistry(text('http=one:80;https=two:80'))?.proxyUrl).toBe('http://two:80')
    expect(fromRegistry(text('socks=three:1080'))?.proxyUrl).toBe('socks5://three:1080')
    expect(fromRegistry(text('p:1', '    AutoConfigURL    REG_SZ    http://wpad/x.pac\r\n'))?.scriptUrl).toBe(
      'http://wpad/x.pac',
    )
    expect(fromRegistry(text('p:1').replace('0x1', '0x0'))).toBeUndefined()
    const emptied = '    AutoConfigURL    REG_SZ    \r\n    User Agent    REG_SZ    Mozilla\r\n'
    expect(fromRegistry(text('p:1', emptied))).toEqual({ proxyUrl: 'http://p:1', noProxy })
  })
})

it('reads the first proxy that a script names', () => {
  const answers = ['PROXY a:8080; DIRECT', 'socks b:1080', 'HTTPS c:443', 'DIRECT', '', 'PROXY', undefined]
  expect(answers.map(parseAnswer)).toEqual([
    'http://a:8080',
    'socks5://b:1080',
    'https://c:443',
    'direct',
    'direct',
    'direct',
    'direct',
  ])
})
