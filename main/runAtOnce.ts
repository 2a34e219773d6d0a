import { run } from './index'

/** What is built of this, `dist/main/index.js`, is the program as others start it. */
void run()
