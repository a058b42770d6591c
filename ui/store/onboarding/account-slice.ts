/** The application's own account. */
export interface AccountSlice {
  loadAccountAuthStatus(): Promise<void>
}

export function createAccountSlice(): AccountSlice {
  return {
    async loadAccountAuthStatus() {},
  }
}
