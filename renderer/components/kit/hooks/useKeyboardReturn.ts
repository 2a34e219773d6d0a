import { useEffect, useState } from 'react'

import { keepKeyboardPlace } from '../keyboardPlace'

/** For what covers a part of the page: once it is closed, the keyboard is where it was before. */
export function useKeyboardReturn(): void {
  const [goBack] = useState(keepKeyboardPlace)
  useEffect(() => goBack, [goBack])
}
