/** Who marks text to copy it ends with a click, too. A hand that trembles marks a letter and means the click. */
export function hasMarkedText(): boolean {
  const selection = getSelection()
  // its text would also be that of a field
  return selection !== null && !selection.isCollapsed && selection.toString().length > 1
}
