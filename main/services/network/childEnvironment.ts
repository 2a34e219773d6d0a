import { parseJSON } from '@shared/utils/parseJson'

import { getProxyEnvironment, NODE_PROXY_ENV_KEYS } from './proxy/environment'

type Environment = Record<string, string | undefined>

/** Where a new start finds the variables that were there before ours, after a relaunch for instance. */
const KEPT = 'ZENTRI_STUDIO_INHERITED_PROXY'

let inherited: Record<string, string> | undefined
/** What children get in place of any other proxy; nothing while their own variables hold. */
let imposed: Record<string, string> | undefined

/** The proxy variables that the program was started with. */
export function getInheritedProxy(): Record<string, string> {
  const kept = process.env[KEPT]
  inherited ??= kept ? ((parseJSON(kept) ?? {}) as Record<string, string>) : getProxyEnvironment()
  return inherited
}

/** Children started from now on get exactly these proxy variables; without any, those of the user. */
export function imposeChildProxy(variables: Record<string, string> | undefined): void {
  process.env[KEPT] = JSON.stringify(getInheritedProxy())
  imposed = variables
  replaceProxy(process.env, variables ?? getInheritedProxy())
}

/** The environment as a child should have it now; `environment` itself changes. */
export function applyChildProxy<T extends Environment>(environment: T): T {
  if (imposed) replaceProxy(environment, imposed)
  return environment
}

/** A copy of the program's environment as if it had never set a proxy. */
export function withoutOwnProxy(environment: Environment = process.env): Environment {
  const copy = { ...environment }
  delete copy[KEPT]
  replaceProxy(copy, getInheritedProxy())
  return copy
}

function replaceProxy(environment: Environment, variables: Record<string, string>): void {
  for (const key of NODE_PROXY_ENV_KEYS) delete environment[key]
  Object.assign(environment, variables)
}
