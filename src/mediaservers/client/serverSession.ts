import { asRecord, recordsIn } from '#/core/values/records';
import { serverText } from '../rules/serverItems';
import { MediaServerError } from './mediaServerError';
import { ServerTransport } from './serverTransport';

export const SHORT_TIMEOUT_MS = 4000;

export interface MediaServerAuth {
  token: string;
  userId: string;
  userName: string;
  serverId: string;
}

export interface ServerPublicUser {
  id: string;
  name: string;
}

export class ServerSession extends ServerTransport {
  async publicUsers(): Promise<ServerPublicUser[]> {
    return recordsIn(await this.call('GET', '/Users/Public'))
      .map(({ Id, Name }) => ({
        id: serverText(Id),
        name: serverText(Name),
      }))
      .filter(({ id, name }) => id && name);
  }

  authenticateByName(user: string, password: string): Promise<MediaServerAuth> {
    this.setSession(null, null);
    return this.authenticate('/Users/AuthenticateByName', { Username: user, Pw: password });
  }

  /** Returns false if the request fails. */
  async quickConnectEnabled(): Promise<boolean> {
    if (this.flavor !== 'jellyfin') return false;
    const response = await this.call('GET', '/QuickConnect/Enabled', { timeoutMs: SHORT_TIMEOUT_MS }).catch(
      () => false,
    );
    return response === true;
  }

  /** The user enters `code` on a signed-in device. `secret` stays on this one. */
  async quickConnectInitiate(): Promise<{ secret: string; code: string }> {
    const { Secret, Code } = asRecord(await this.call('POST', '/QuickConnect/Initiate'));
    const started = { secret: serverText(Secret), code: serverText(Code) };
    if (!started.secret || !started.code) throw new MediaServerError('ERROR');
    return started;
  }

  async quickConnectApproved(secret: string): Promise<boolean> {
    return asRecord(await this.call('GET', '/QuickConnect/Connect', { query: { secret } })).Authenticated === true;
  }

  authenticateWithQuickConnect(secret: string): Promise<MediaServerAuth> {
    return this.authenticate('/Users/AuthenticateWithQuickConnect', { Secret: secret });
  }

  async quickConnectAuthorize(code: string): Promise<boolean> {
    if (this.flavor !== 'jellyfin') throw new MediaServerError('UNSUPPORTED');
    this.requireUser();
    const response = await this.call('POST', '/QuickConnect/Authorize', { query: { code: code.trim() } });
    return response === true || response === 'true';
  }

  async currentUser(): Promise<{ id: string; name: string }> {
    const { Id, Name } = asRecord(await this.call('GET', this.userPath()));
    return { id: serverText(Id) || this.requireUser(), name: serverText(Name) };
  }

  async logout(): Promise<void> {
    if (!this.identity.token) return;
    await this.call('POST', '/Sessions/Logout', { timeoutMs: SHORT_TIMEOUT_MS }).finally(() =>
      this.setSession(null, null),
    );
  }

  protected userPath(rest = ''): string {
    return `/Users/${encodeURIComponent(this.requireUser())}${rest}`;
  }

  private async authenticate(path: string, body: unknown): Promise<MediaServerAuth> {
    const { AccessToken, User, ServerId } = asRecord(await this.call('POST', path, { body }));
    const { Id, Name } = asRecord(User);
    const token = serverText(AccessToken);
    const userId = serverText(Id);
    if (!token || !userId) throw new MediaServerError('ERROR');
    this.setSession(token, userId);
    return { token, userId, userName: serverText(Name), serverId: serverText(ServerId) };
  }
}
