/** The vault that is open, as an SQL value for new rows. */
export const OPEN_VAULT = `(SELECT value FROM preferences WHERE key = 'vaultPath')`

/**
 * SQL that leaves out the chats, jots and captures of other vaults. If a vault is no longer in the menu of vaults, for
 * instance since its folder was moved, the user couldn't reach its rows there, so every vault shows them.
 */
export const IS_OF_OPEN_VAULT = `(vault IS NULL OR vault = ${OPEN_VAULT} OR vault NOT IN
  (SELECT value FROM json_each((SELECT value FROM preferences WHERE key = 'recentVaults'))))`
