export interface StatusCell {
  id: string
  /** Class with the text colour of the state. */
  colorClass: string
  label: string
}
