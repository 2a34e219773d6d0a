/** Runs an expensive start once, on first use; everyone gets the same outcome, a failure included. */
export class AsyncInitializer<Args extends unknown[], Result> {
  private outcome: Promise<Result> | undefined

  constructor(private readonly factory: (...args: Args) => Promise<Result>) {}

  get(...args: Args): Promise<Result> {
    return (this.outcome ??= this.factory(...args))
  }
}
