import { createContext } from 'react'

/** True around what is drawn to be kept, as a picture or a copy: there, nothing is folded. */
export const DrawsWholeContext = createContext(false)
