// The package in one file of its own: taken from where all others take their icons, the whole set would stand in the
// files that each window loads at its start.
import * as lucide from 'lucide-react/dist/cjs/lucide-react.js'

export const allIcons = lucide
