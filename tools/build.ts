import { build } from 'vite'

/** Builds what `npm start` runs: the pages, the bridge and the main process, side by side. */
export async function buildAll(): Promise<void> {
  const configs = ['vite.config.ts', 'vite.bridge.config.ts', 'vite.main.config.ts']
  await Promise.all(configs.map((configFile) => build({ configFile, logLevel: 'warn' })))
}

if (import.meta.main) await buildAll()
