import type { SystemKeystore } from '#desktop'

export type SetupKeystore = Pick<SystemKeystore, 'seal' | 'unseal' | 'unlock'>

type Fields = Partial<Record<string, unknown>>

const SEALED = 'sealed:'

/** With one of these, any client could write to the cloud vault while the setup lasts. */
const SECRETS = [
  ['atomicInitialUpload', 'handleToken'],
  ['firstConnectExecution', 'token'],
] as const

function mapSecrets(setup: Fields, map: (secret: string) => string | null): Fields {
  const mapped = { ...setup }
  for (const [member, field] of SECRETS) {
    const holder = setup[member] as Fields | undefined
    const secret = holder?.[field]
    if (typeof secret !== 'string') continue
    const text = map(secret)
    if (text === null) delete mapped[member]
    else mapped[member] = { ...holder, [field]: text }
  }
  return mapped
}

/** The text that is stored of a setup. */
export const sealSetup = (keystore: SetupKeystore, setup: object): string =>
  JSON.stringify(
    mapSecrets(setup as Fields, (secret) => SEALED + Buffer.from(keystore.seal(secret)).toString('base64')),
  )

/**
 * What was stored, before anything of it is trusted. Earlier versions stored the secrets in the clear. One whose key
 * is lost is left out: an upload that can't be committed expires, and a new execution takes the place of the old one.
 */
export async function openSetup(keystore: SetupKeystore, stored: string): Promise<unknown> {
  const setup: unknown = JSON.parse(stored)
  if (typeof setup !== 'object' || setup === null || !stored.includes(`"${SEALED}`)) return setup
  await keystore.unlock()
  return mapSecrets(setup as Fields, (secret) => {
    if (!secret.startsWith(SEALED)) return secret
    try {
      return keystore.unseal(Buffer.from(secret.slice(SEALED.length), 'base64'))
    } catch {
      return null
    }
  })
}
