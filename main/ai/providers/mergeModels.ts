import { type Model, normalizeModelId } from '@shared/data/model'

/** What the registry may add to a listed model; the service's own words come first. */
const COMPLETED = [
  'description',
  'family',
  'ownedBy',
  'inputModalities',
  'outputModalities',
  'endpointTypes',
  'parameterSupport',
  'pricing',
  'reasoning',
  'supportsFastMode',
  'imageGeneration',
  'presetModelId',
] as const satisfies readonly (keyof Model)[]

/** The listed models in their order, each with what the registry knows of it. Nothing is added or left out. */
export function mergeProviderModelsWithRegistry(
  remote: readonly Model[],
  registry: readonly Model[],
): Model[] {
  const byId = new Map(registry.map((model) => [model.apiModelId, model]))
  const byName = new Map(registry.map((model) => [normalizeModelId(model.apiModelId), model]))
  return remote.map((model) => {
    const known = byId.get(model.apiModelId) ?? byName.get(normalizeModelId(model.apiModelId))
    return known ? complete(model, known) : model
  })
}

function complete(model: Model, known: Model): Model {
  const missing = COMPLETED.filter((field) => model[field] === undefined && known[field] !== undefined)
  return {
    ...model,
    ...Object.fromEntries(missing.map((field) => [field, known[field]])),
    // A list that gives no name repeats the id.
    name: model.name === model.apiModelId ? known.name : model.name,
    capabilities: model.capabilities.length ? model.capabilities : known.capabilities,
  }
}
