/** Content and extensions that the person keeps. */
export interface LibraryAreaState {}

export function defaultLibraryAreaState(): LibraryAreaState {
  return {}
}
