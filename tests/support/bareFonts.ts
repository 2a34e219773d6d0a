import path from 'node:path'

/** Whatever fonts a developer has, tests see those of a bare system: there, too, every page has all its letters. */
process.env['FONTCONFIG_FILE'] = path.join(import.meta.dirname, 'bareFonts.conf')
