import { loggerService } from '../logger'
import { type GraphNode, Phase } from './types'

const logger = loggerService.withContext('Lifecycle')

const DEFAULT_PRIORITY = 100

export class CircularDependencyError extends Error {
  override readonly name = 'CircularDependencyError'

  /** First and last entry are the same service. */
  constructor(readonly cycle: readonly string[]) {
    super(`Circular dependency detected: ${cycle.join(' -> ')}`)
  }
}

export interface PhaseAdjustment {
  serviceName: string
  originalPhase: Phase
  adjustedPhase: Phase
  reason: string
}

/** The phase to which a service moves, by its own phase and that of a dependency which its own doesn't allow. */
const ADJUSTED: Record<Phase, Partial<Record<Phase, Phase>>> = {
  [Phase.BeforeReady]: { [Phase.Background]: Phase.Background, [Phase.WhenReady]: Phase.WhenReady },
  [Phase.Background]: { [Phase.BeforeReady]: Phase.BeforeReady, [Phase.WhenReady]: Phase.WhenReady },
  [Phase.WhenReady]: { [Phase.Background]: Phase.WhenReady },
}

/** Computes start orders from declared dependencies. Names that are not in the list impose no order. */
export class DependencyResolver {
  /** Groups services into layers, each after all of its dependencies; priority only sorts within a layer. */
  resolveLayered(nodes: readonly GraphNode[]): string[][] {
    const { byName, dependents, unmet } = edgesOf(nodes)
    const placed = new Set<string>()
    const layers: string[][] = []
    while (placed.size < nodes.length) {
      const layer = nodes.map(({ name }) => name).filter((name) => unmet.get(name) === 0 && !placed.has(name))
      if (layer.length === 0) throw new CircularDependencyError(this.findCycle(nodes))
      this.sortByPriority(layer, byName)
      layers.push(layer)
      for (const name of layer) placed.add(name)
      for (const dependent of layer.flatMap((name) => dependents.get(name) ?? [])) {
        unmet.set(dependent, unmet.get(dependent)! - 1)
      }
    }
    return layers
  }

  resolve(nodes: readonly GraphNode[]): string[] {
    const { byName, dependents, unmet } = edgesOf(nodes)
    const order = nodes.map(({ name }) => name).filter((name) => unmet.get(name) === 0)
    this.sortByPriority(order, byName)
    // The list grows during the loop: services whose last dependency was reached are appended.
    for (const name of order) {
      const released: string[] = []
      for (const dependent of dependents.get(name) ?? []) {
        const left = unmet.get(dependent)! - 1
        unmet.set(dependent, left)
        if (left === 0) released.push(dependent)
      }
      this.sortByPriority(released, byName)
      order.push(...released)
    }
    if (order.length < nodes.length) throw new CircularDependencyError(this.findCycle(nodes))
    return order
  }

  findCycle(nodes: readonly GraphNode[]): string[] {
    const byName = mapByName(nodes)
    const visited = new Set<string>()
    const path: string[] = []
    const search = (name: string): string[] | null => {
      if (path.includes(name)) return [...path.slice(path.indexOf(name)), name]
      if (visited.has(name)) return null
      visited.add(name)
      path.push(name)
      for (const dependency of byName.get(name)?.dependencies ?? []) {
        const cycle = byName.has(dependency) ? search(dependency) : null
        if (cycle) return cycle
      }
      path.pop()
      return null
    }
    for (const { name } of nodes) {
      const cycle = search(name)
      if (cycle) return cycle
    }
    return ['unknown cycle']
  }

  /** Moves services whose phase doesn't allow that of a dependency; changes the nodes in place. */
  validateAndAdjustPhases(nodes: readonly GraphNode[]): PhaseAdjustment[] {
    const byName = mapByName(nodes)
    const adjustments: PhaseAdjustment[] = []
    const seen = new Set<string>()
    let isCircling = false
    for (;;) {
      const before = adjustments.length
      for (const node of nodes) {
        for (const name of node.dependencies) {
          const dependency = byName.get(name)
          if (!dependency || !this.isInvalidDependency(node.phase, dependency.phase)) continue
          const adjustedPhase = isCircling
            ? Phase.WhenReady
            : this.getAdjustedPhase(node.phase, dependency.phase)
          if (adjustedPhase === node.phase) continue
          adjustments.push({
            serviceName: node.name,
            originalPhase: node.phase,
            adjustedPhase,
            reason: `depends on ${dependency.phase} service '${name}'`,
          })
          node.phase = adjustedPhase
        }
      }
      if (adjustments.length === before) break
      // A service that needs `BeforeReady` and `Background` alike would move to and fro for ever.
      const phases = nodes.map(({ phase }) => phase).join()
      isCircling ||= seen.has(phases)
      seen.add(phases)
    }
    for (const { serviceName, originalPhase, adjustedPhase, reason } of adjustments) {
      logger.warn(
        `Service '${serviceName}' declared as ${originalPhase} but ${reason}, adjusted to ${adjustedPhase}`,
      )
    }
    return adjustments
  }

  isInvalidDependency(servicePhase: Phase, dependencyPhase: Phase): boolean {
    return dependencyPhase in ADJUSTED[servicePhase]
  }

  getAdjustedPhase(servicePhase: Phase, dependencyPhase: Phase): Phase {
    return ADJUSTED[servicePhase][dependencyPhase] ?? servicePhase
  }

  /** Everything that depends on `name`, directly or through others. */
  getDependents(name: string, nodes: readonly GraphNode[]): string[] {
    const found = new Set<string>()
    const collect = (wanted: string): void => {
      for (const node of nodes) {
        if (found.has(node.name) || !node.dependencies.includes(wanted)) continue
        found.add(node.name)
        collect(node.name)
      }
    }
    collect(name)
    return [...found]
  }

  /** Everything that `name` depends on, directly or through others; also names that are not in the list. */
  getDependencies(name: string, nodes: readonly GraphNode[]): string[] {
    const byName = mapByName(nodes)
    const found = new Set<string>()
    const collect = (from: string): void => {
      for (const dependency of byName.get(from)?.dependencies ?? []) {
        if (found.has(dependency)) continue
        found.add(dependency)
        collect(dependency)
      }
    }
    collect(name)
    return [...found]
  }

  sortByPriority(names: string[], byName: ReadonlyMap<string, GraphNode>): void {
    const priority = (name: string): number => byName.get(name)?.priority ?? DEFAULT_PRIORITY
    names.sort((a, b) => priority(a) - priority(b))
  }
}

const mapByName = (nodes: readonly GraphNode[]): Map<string, GraphNode> =>
  new Map(nodes.map((node) => [node.name, node]))

function edgesOf(nodes: readonly GraphNode[]): {
  byName: Map<string, GraphNode>
  dependents: Map<string, string[]>
  unmet: Map<string, number>
} {
  const byName = mapByName(nodes)
  const dependents = new Map<string, string[]>(nodes.map(({ name }) => [name, []]))
  const unmet = new Map<string, number>()
  for (const node of nodes) {
    const known = node.dependencies.filter((dependency) => byName.has(dependency))
    for (const dependency of known) dependents.get(dependency)!.push(node.name)
    unmet.set(node.name, known.length)
  }
  return { byName, dependents, unmet }
}
