/** Built as `dist/main/program.js`: for a launcher that loads the program before it knows whether to start it. */
export { handOver, run } from './index'
