/**
 * Provides the library area's state, an object without any fields.
 */
export interface LibraryAreaState {}

export function defaultLibraryAreaState(): LibraryAreaState {
  return {}
}
