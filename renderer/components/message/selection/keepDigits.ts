/**
 * Spreadsheets take all digits for an amount: invoice "0012" would be 12, and the end of a long account number noughts. "3/4"
 * would be a day in spring.
 */
export function keepDigits(copy: ParentNode): void {
  for (const cell of copy.querySelectorAll('td')) {
    if (!/^(?:0\d+|\d{16,}|\d+\/\d+)$/.test(cell.textContent.trim())) continue
    // LibreOffice reads the one, Excel the other.
    cell.setAttribute('sdnum', '1033;0;@')
    const style = [cell.getAttribute('style'), String.raw`mso-number-format:'\@'`].filter(Boolean).join(';')
    cell.setAttribute('style', style)
  }
}
