/** One figure that `npm run bench` prints beside what we promise. */
export interface Benchmark {
  name: string
  unit: 'ms' | 's' | 'px' | 'MB' | '%' | '×' | 'frames'
  /** At most this much. */
  target: number
  run(): Promise<number>
}
