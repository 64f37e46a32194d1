/** In a plain browser the login page and the page behind it share their storage: under these keys they tell each other things. */
export const storageKeys = { login: 'vesk_auth', lastLogin: 'lastLogin', startPage: 'startPage' } as const;
