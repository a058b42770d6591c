/** What a panel tells of its text to what is drawn across the panels. */
export interface ConflictPanel {
  /** Another number each time that its lines have moved. */
  readonly geometry: number
  getLineClientRect: (line: number) => DOMRect | null
  getLineNumberGutterClientRect: () => DOMRect | null
  getScrollElement: () => HTMLElement | null
}
export interface ConflictPanels {
  ours: ConflictPanel | null
  merged: ConflictPanel | null
  theirs: ConflictPanel | null
}
