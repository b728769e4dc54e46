import { type ApiClient, apiClient } from '#/core/requests/apiClient';
import { requireField } from '#/core/requests/backendResponse';
import { asRecord } from '#/core/values/records';

/** What shows that someone may change the PIN: the PIN itself, or the account's password. */
export interface PinProof {
  currentPin?: string | undefined;
  accountPassword?: string | undefined;
}

const proofBody = ({ currentPin, accountPassword }: PinProof) => ({
  ...(currentPin && { currentPin }),
  ...(accountPassword && { accountPassword }),
});

/** The backend lets no kid's profile change the PIN, so it must hear whose screen this is. */
const spokenFor = (profileId: string | undefined) => (profileId ? { headers: { 'X-Profile-Id': profileId } } : {});

/** The account's one parental PIN, four digits for all of its profiles. */
export function createPinService(api: ApiClient) {
  return {
    async hasPin(): Promise<boolean> {
      const { hasPin } = asRecord((await api.get('/profiles/pin')).data.data);
      requireField(typeof hasPin === 'boolean', 'the state of the PIN');
      return hasPin;
    },
    async verifyPin(pin: string): Promise<boolean> {
      const { valid } = asRecord((await api.post('/profiles/pin/verify', { pin })).data.data);
      requireField(typeof valid === 'boolean', 'a word on the PIN');
      return valid;
    },
    async setPin(pin: string, proof: PinProof = {}, profileId?: string): Promise<void> {
      await api.post('/profiles/pin', { pin, ...proofBody(proof) }, spokenFor(profileId));
    },
    async removePin(proof: PinProof = {}, profileId?: string): Promise<void> {
      await api.delete('/profiles/pin', { data: proofBody(proof), ...spokenFor(profileId) });
    },
  };
}

export type PinService = ReturnType<typeof createPinService>;

export const pinService = createPinService(apiClient);
