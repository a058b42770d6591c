/**
 * Data for one labeled, colored status, told apart by its id.
 */
export interface StatusCell {
  id: string
  colorClass: string
  label: string
}
