import { makeOldProfile } from '../tests/support/oldProfile/oldProfile.ts'

/**
 * Makes a folder that looks like the user data of the previous generation, to try how they are taken over:
 *
 *     node tools/makeOldProfile.ts <new folder> [empty | small | <number of messages>]
 *     npm start -- --headless --user-data-dir=<that folder> --debug-port=9222
 */
const [folder, size = 'small'] = process.argv.slice(2)
if (!folder) throw new Error('Which folder?')
await makeOldProfile(folder, size === 'empty' || size === 'small' ? size : Number(size))
