export interface ConflictPanel {
  /** Changes whenever lines of the panel have moved, so that what is drawn beside them can follow. */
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
