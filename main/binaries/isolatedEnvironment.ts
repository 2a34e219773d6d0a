import fs from 'node:fs/promises'
import path from 'node:path'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { isWin } from '../core/platform'
import {
  type Environment,
  getBinaryExecutionEnv,
  getBinaryIsolatedHomeEnv,
} from '../services/environment/binaries'
import { mergeBinaryExecutionEnv } from '../services/environment/searchPath'
import { regionService } from '../services/network/regionService'

const logger = loggerService.withContext('BinaryManager')

/** All else of the person's environment could change what is installed, or where. */
const MISE_PASSTHROUGH_ENV = (
  'PATH Path LANG LC_ALL TZ TMPDIR TEMP TMP SYSTEMROOT SystemRoot COMSPEC ComSpec PATHEXT ' +
  'SSL_CERT_FILE SSL_CERT_DIR NODE_EXTRA_CA_CERTS NPM_CONFIG_REGISTRY PIP_INDEX_URL ' +
  'MISE_NODE_MIRROR_URL MISE_NPM_PACKAGE_MANAGER'
).split(' ')

const GITHUB = 'https://github.com'
const NPM_MIRROR_IN_CHINA = 'https://registry.npmmirror.com'
const PYPI_MIRROR_IN_CHINA = 'https://pypi.tuna.tsinghua.edu.cn/simple'

let built: { from: string; env: Promise<Environment> } | undefined

/** Where mise works apart from the person's own tools, with the sources that they have chosen. */
export function getIsolatedEnv(mise: string): Promise<Environment> {
  const settings = application.get('PreferenceService').get('feature.binary.install_settings')
  const { appliedProxyKey } = application.get('ProxyService')
  const from = JSON.stringify([mise, getBinaryExecutionEnv(), settings, appliedProxyKey])
  if (built?.from === from) return built.env
  const env = buildIsolatedEnv(mise, settings)
  const entry = { from, env }
  built = entry
  env.catch(() => {
    if (built === entry) built = undefined
  })
  return env
}

type InstallSettings = Parameters<typeof buildIsolatedEnv>[1]

async function buildIsolatedEnv(
  mise: string,
  settings: {
    githubMirror: string
    npmRegistry: string
    pipIndexUrl: string
    githubToken: string
    verifySignatures: boolean
  },
): Promise<Environment> {
  const env: Environment = {
    // Its own installer of packages refuses those of registries that tell no dates, as mirrors may.
    MISE_NPM_PACKAGE_MANAGER: 'npm',
    MISE_PIPX_UVX: '1',
    // Companies have certificates of their own.
    NODE_USE_SYSTEM_CA: '1',
  }
  for (const name of MISE_PASSTHROUGH_ENV) {
    const value = process.env[name]
    if (value !== undefined) env[name] = value
  }
  Object.assign(env, await chooseSources(env, settings))
  const complete = {
    ...mergeBinaryExecutionEnv(env, [path.dirname(mise)]),
    ...getBinaryIsolatedHomeEnv(),
  }
  if (isWin) complete.USERPROFILE = complete.HOME!
  const folders = Object.entries(complete).filter(([name]) =>
    /^MISE_\w+_DIR$|^HOME$|^XDG_|APPDATA$/.test(name),
  )
  await Promise.all(folders.map(([, folder]) => fs.mkdir(folder, { recursive: true })))
  return complete
}

// ---- where tools come from ------------------------------------------------------------------------------------

async function chooseSources(env: Environment, settings: InstallSettings): Promise<Environment> {
  const mirror = parseInstallUrl(settings.githubMirror, 'GitHub mirror')
  const inChina = await isInChina()
  const registry =
    parseInstallUrl(settings.npmRegistry, 'npm registry') ??
    env.NPM_CONFIG_REGISTRY ??
    (inChina ? NPM_MIRROR_IN_CHINA : undefined)
  const index =
    parseInstallUrl(settings.pipIndexUrl, 'pip index') ??
    parseInstallUrl(env.PIP_INDEX_URL, 'pip index') ??
    (inChina ? PYPI_MIRROR_IN_CHINA : undefined)
  const token = settings.githubToken || process.env.ZENTRI_GITHUB_TOKEN
  return {
    ...(registry && { NPM_CONFIG_REGISTRY: registry }),
    ...(index && { PIP_INDEX_URL: index, MISE_PIPX_REGISTRY_URL: toPipxRegistryUrl(index) }),
    ...(token && { GITHUB_TOKEN: token }),
    ...(mirror && { MISE_URL_REPLACEMENTS: JSON.stringify({ [GITHUB]: `${mirror}/${GITHUB}` }) }),
    ...(!settings.verifySignatures && {
      MISE_AQUA_COSIGN: 'false',
      MISE_AQUA_SLSA: 'false',
      MISE_AQUA_MINISIGN: 'false',
      MISE_AQUA_GITHUB_ATTESTATIONS: 'false',
    }),
  }
}

async function isInChina(): Promise<boolean> {
  try {
    return await regionService.isInChina()
  } catch (error) {
    logger.warn('Failed to look up the region; using the usual sources', error)
    return false
  }
}

export function parseInstallUrl(value: string | undefined, label: string): string | undefined {
  const text = value?.trim()
  if (!text) return undefined
  const url = URL.parse(text)
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`${label} must be a valid HTTP(S) URL`)
  if (url.username || url.password) throw new Error(`${label} must not contain embedded credentials`)
  return url.href.replace(/\/$/, '')
}

/** Packages are described at "…/<package>/json", beside the index at "…/simple". */
const toPipxRegistryUrl = (index: string): string => `${index}/{}/`
