/**
 * Has the browser lay out a place to which the view is about to go. What it leaves out while that is far from sight has a
 * guessed height, and the text in it would be looked for where something else stands.
 */
export function layOut(target: Element | Range): void {
  let element = target instanceof Range ? target.startContainer.parentElement : target
  for (; element; element = element.parentElement) {
    if (getComputedStyle(element).contentVisibility === 'auto')
      (element as HTMLElement).style.contentVisibility = 'visible'
  }
}
