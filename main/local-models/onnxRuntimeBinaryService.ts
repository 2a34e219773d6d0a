import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { application } from '../core/application'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { choosePackageRegistry } from './downloadSources'
import type { InferenceServiceBase, SendOptions } from './InferenceServiceBase'

export const ONNXRUNTIME_NODE_VERSION = '1.24.3'
/** Of that version's package, as its registry publishes it. */
const ONNXRUNTIME_TARBALL_SHA256 = 'aa1bb5fa261ea68de05dd53efbba210cd7adf2d2850f4c3a201054c74cc78040'

const BINDING = 'onnxruntime_binding.node'
const WINDOWS = ['onnxruntime.dll', 'DirectML.dll', 'dxil.dll', 'dxcompiler.dll']

/** What a system needs of the package, beside the binding. */
const ONNXRUNTIME_LEAVES: Readonly<Record<string, readonly string[]>> = {
  'darwin-arm64': [`libonnxruntime.${ONNXRUNTIME_NODE_VERSION}.dylib`],
  'linux-x64': ['libonnxruntime.so.1'],
  'linux-arm64': ['libonnxruntime.so.1'],
  'win32-x64': WINDOWS,
  'win32-arm64': WINDOWS,
}

/** The native library that runs the models; it is downloaded with the first of them. */
class OnnxRuntimeBinaryService {
  private lastDownload: Promise<unknown> = Promise.resolve()

  get folder(): string {
    return path.join(application.getPath('feature.onnxruntime'), ONNXRUNTIME_NODE_VERSION)
  }

  get bindingPath(): string {
    return path.join(this.folder, BINDING)
  }

  get isReady(): boolean {
    return this.leaves.every((leaf) => existsSync(path.join(this.folder, leaf)))
  }

  private get leaves(): string[] {
    const libraries = ONNXRUNTIME_LEAVES[`${process.platform}-${process.arch}`]
    if (!libraries) throw new Error(`Local models do not run on ${process.platform} ${process.arch}`)
    return [BINDING, ...libraries]
  }

  /** Both kinds of models may come at once; who comes second finds what the first has brought. */
  async download(
    inference: InferenceServiceBase,
    options: SendOptions & { signal: AbortSignal },
  ): Promise<void> {
    const before = this.lastDownload
    const download = (async () => {
      await raceWithAbort(before, options.signal)
      if (!this.isReady) await this.load(inference, options)
    })()
    // Whoever waits for it tries by itself when it fails; one that is called off leaves the one before running.
    this.lastDownload = Promise.allSettled([before, download])
    await download
  }

  private async load(inference: InferenceServiceBase, options: SendOptions): Promise<void> {
    const { leaves, folder } = this
    const staging = this.getStaging(inference)
    const registry = await choosePackageRegistry()
    const url = `${registry}/onnxruntime-node/-/onnxruntime-node-${ONNXRUNTIME_NODE_VERSION}.tgz`
    await inference.send(
      { type: 'loadRuntime', url, sha256: ONNXRUNTIME_TARBALL_SHA256, leaves, folder, staging },
      options,
    )
  }

  /** One for each: who has been called off may still be writing when the other begins. */
  getStaging = ({ kind }: InferenceServiceBase): string =>
    path.join(application.getPath('feature.onnxruntime'), `${kind}.downloading`)

  async removeIfUnused(isStillNeeded: boolean): Promise<void> {
    if (isStillNeeded) return
    await fs.rm(application.getPath('feature.onnxruntime'), { recursive: true, force: true, maxRetries: 3 })
  }
}

export const onnxRuntimeBinaryService = new OnnxRuntimeBinaryService()
