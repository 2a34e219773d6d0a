/** Built as `dist/main/program.js`: for a launcher that loads the program before it knows whether to start it. */
export { findBrowser } from '@runtime/browser/findBrowser'

export { handOver, run } from './index'
