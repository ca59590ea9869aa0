import { VaultCatalogue } from '../protocol/index.ts'
import {
  activateBinding,
  assertPlanBinding,
  FoundationSetupError,
  SetupPreparation,
  type SetupPlan,
  type SetupTarget,
} from '../setup/index.ts'
import { openBindingLease, type BindingLease } from './binding-lease.ts'
import { openConnectionPreview } from './connection-preview-handle.ts'
import type { RuntimeScope } from './runtime-scope.ts'

async function withLease<Result>(
  scope: RuntimeScope,
  bindingId: string,
  work: (lease: BindingLease) => Promise<Result>,
) {
  const lease = await openBindingLease(scope, bindingId)
  try {
    return await work(lease)
  } finally {
    await lease.close()
  }
}

async function approvedSetup({ journal, allocation }: BindingLease) {
  const setup = await journal.setup()
  if (!setup) throw new FoundationSetupError('setup-not-approved')
  assertPlanBinding(setup.plan, allocation.binding, allocation.root)
  return setup
}

/** Continues encrypting the local files after an interruption. */
export const resumeSetupPreparation = (scope: RuntimeScope, bindingId: string): Promise<void> =>
  withLease(scope, bindingId, async (lease) => {
    const { journal, allocation, codec, withFiles, assertCurrent } = lease
    const stored = await journal.setup()
    const staged = await journal.stagedSetupPlan()
    if (stored && !staged) return
    if (!staged) throw new FoundationSetupError('setup-not-approved')
    assertPlanBinding(staged, allocation.binding, allocation.root)
    const preparation = new SetupPreparation({ journal, codec, withFiles, assertCurrent })
    await preparation.prepare(staged, stored?.plan.digest)
  })

/** Creates the approved cloud vault. A repeated call changes nothing. */
async function createRemote(scope: RuntimeScope, lease: BindingLease, plan: SetupPlan) {
  const { target } = plan.preview
  if (target.kind !== 'new') throw new FoundationSetupError('setup-existing-remote')
  const { binding } = lease.allocation
  const receipt = await scope.withRequests(scope.begin(), (options) =>
    new VaultCatalogue(binding, options).create(target.request),
  )
  await lease.assertCurrent()
  return lease.journal.rememberSetupRemote(receipt)
}

export const createPreparedRemote = (scope: RuntimeScope, bindingId: string): Promise<void> =>
  withLease(scope, bindingId, async (lease) => {
    const { plan, remote } = await approvedSetup(lease)
    if (!remote) await createRemote(scope, lease, plan)
  })

export const preparedTarget = (scope: RuntimeScope, bindingId: string): Promise<SetupTarget['kind']> =>
  withLease(scope, bindingId, async ({ journal }) => (await journal.setup())?.plan.preview.target.kind ?? 'existing')

export const activatePrepared = (scope: RuntimeScope, bindingId: string): Promise<void> =>
  withLease(scope, bindingId, activateBinding)

/** Compares folder and cloud vault again after an approval that could not be completed. */
export async function openPreparedConnectionPreview(scope: RuntimeScope, bindingId: string) {
  const prepared = await withLease(scope, bindingId, async (lease) => {
    const { binding, root } = lease.allocation
    const staged = (await lease.journal.setup()) ? null : await lease.journal.stagedSetupPlan()
    if (staged) {
      const { preview } = staged
      return { folder: root.canonicalPath, target: preview.target, replaced: { bindingId, digest: null, preview } }
    }
    const { plan, state, remote } = await approvedSetup(lease)
    if (state !== 'prepared') throw new FoundationSetupError('setup-not-prepared')
    const { preview } = plan
    const { target } = preview
    let isCreated = target.kind === 'existing' || remote !== null
    if (!isCreated) {
      // The response to the creation may have been lost.
      const { vaults } = await scope.withRequests(scope.begin(), (options) =>
        new VaultCatalogue(binding, options).list(),
      )
      await lease.assertCurrent()
      isCreated = vaults.some(({ id }) => id === binding.scope.vaultId)
      if (isCreated) await createRemote(scope, lease, plan)
    }
    const next: SetupTarget = isCreated ? { kind: 'existing', scope: binding.scope } : target
    return { folder: root.canonicalPath, target: next, replaced: { bindingId, digest: plan.digest, preview } }
  })
  return openConnectionPreview(scope, prepared.folder, prepared.target, prepared.replaced)
}
