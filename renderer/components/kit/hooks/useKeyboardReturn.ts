import { useEffect, useState } from 'react'

import { keepKeyboardPlace } from '../keyboardPlace'

/** For overlays over a part of the page: returns the focus to where it was before, once the component unmounts. */
export function useKeyboardReturn(): void {
  const [goBack] = useState(keepKeyboardPlace)
  useEffect(() => goBack, [goBack])
}
