// The whole icon set, from the package's single-file build. Importing all of the usual build would put every icon into
// the files that each window loads at startup.
import * as lucide from 'lucide-react/dist/cjs/lucide-react.js'

export const allIcons = lucide
