export interface StatusCell {
  id: string
  /** Of a text in the colour of its state. */
  colorClass: string
  label: string
}
