import { asRecord, numberOrNull } from '#/core/values/records';
import { t } from '#/i18n/messages';
import {
  matchByIds,
  matchEpisode,
  PROVIDERS,
  readServerItem,
  readServerItems,
  type ServerArtRef,
  type ServerItem,
  type TitleProviderIds,
} from '../rules/serverItems';
import type { MediaServerError } from './mediaServerError';
import { ServerSession } from './serverSession';
import type { Query } from './serverTransport';

const LIST_FIELDS = 'ProviderIds,ProductionYear,PrimaryImageAspectRatio';
// Emby only dates the last play if it is asked for. Jellyfin always does, and ignores fields that it doesn't know.
const RESUME_FIELDS =
  'ProviderIds,ProductionYear,SeriesId,SeriesName,ParentIndexNumber,IndexNumber,IndexNumberEnd,RunTimeTicks,ImageTags,BackdropImageTags,SeriesPrimaryImageTag,ParentBackdropItemId,ParentBackdropImageTags,ParentThumbItemId,ParentThumbImageTag,UserDataLastPlayedDate';
const ITEM_FIELDS = 'ProviderIds,MediaSources,Overview,ProductionYear,UserDataLastPlayedDate';
const MATCH_FIELDS = 'ProviderIds,ProductionYear';

export interface ServerItemQuery {
  parentId?: string;
  types?: readonly string[];
  startIndex?: number;
  limit?: number;
  searchTerm?: string;
  /** Such as "imdb.tt0133093". Only Emby supports it. */
  anyProviderIdEquals?: string;
  years?: readonly number[];
  fields?: string;
  newest?: boolean;
}

/** A library that the user has access to. */
export interface ServerView {
  id: string;
  name: string;
  collectionType: string | null;
}

export interface ServerSeason {
  id: string;
  index: number | null;
  name: string;
}

interface ServerTitleQuery extends TitleProviderIds {
  type: 'movie' | 'series';
  title?: string;
  originalTitle?: string;
}

const segment = encodeURIComponent;

function sorting({ newest, searchTerm, anyProviderIdEquals }: ServerItemQuery): Query {
  if (newest) return { SortBy: 'DateCreated,SortName', SortOrder: 'Descending,Ascending' };
  return searchTerm || anyProviderIdEquals ? {} : { SortBy: 'SortName' };
}

export class ServerLibrary extends ServerSession {
  private readonly series = new Map<string, Promise<ServerItem | null>>();

  async views(): Promise<ServerView[]> {
    const views = readServerItems(await this.getAsUser('/UserViews', '/Views'));
    return views.map(({ Id, Name = '', CollectionType }) => ({
      id: Id,
      name: Name,
      collectionType: CollectionType ?? null,
    }));
  }

  async items(query: ServerItemQuery): Promise<{ items: ServerItem[]; total: number }> {
    const response = await this.getAsUser('/Items', '/Items', {
      Recursive: true,
      ParentId: query.parentId,
      IncludeItemTypes: query.types?.join(','),
      // Otherwise, a server that groups films or series would return their collections instead.
      CollapseBoxSetItems: false,
      StartIndex: query.startIndex,
      Limit: query.limit,
      searchTerm: query.searchTerm,
      AnyProviderIdEquals: query.anyProviderIdEquals,
      Years: query.years?.join(','),
      Fields: query.fields ?? LIST_FIELDS,
      ...sorting(query),
    });
    const items = readServerItems(response);
    return { items, total: numberOrNull(asRecord(response).TotalRecordCount) ?? items.length };
  }

  async resume(limit = 20): Promise<ServerItem[]> {
    const query = { IncludeItemTypes: 'Movie,Episode', EnableUserData: true, Limit: limit, Fields: RESUME_FIELDS };
    return readServerItems(await this.getAsUser('/UserItems/Resume', '/Items/Resume', query));
  }

  async nextUp(limit = 20): Promise<ServerItem[]> {
    const UserId = this.requireUser();
    const query = { UserId, EnableUserData: true, EnableResumable: false, Limit: limit, Fields: RESUME_FIELDS };
    return readServerItems(await this.call('GET', '/Shows/NextUp', { query }));
  }

  /** Cached by series, except for failures. */
  seriesItem(seriesId: string): Promise<ServerItem | null> {
    const asked =
      this.series.get(seriesId) ??
      this.item(seriesId, MATCH_FIELDS).catch((error) => {
        this.series.delete(seriesId);
        throw error;
      });
    this.series.set(seriesId, asked);
    return asked;
  }

  async seasons(seriesId: string): Promise<ServerSeason[]> {
    const query = { userId: this.requireUser(), Fields: 'ProviderIds' };
    const seasons = readServerItems(await this.call('GET', `/Shows/${segment(seriesId)}/Seasons`, { query }));
    return seasons.map(({ Id, IndexNumber, Name }) => ({
      id: Id,
      index: IndexNumber ?? null,
      name: Name || t('Season {season}', { season: IndexNumber ?? '' }).trim(),
    }));
  }

  /** Seasons without a number are requested by id. Without `season`, returns the whole series. */
  async episodes(seriesId: string, season?: number | Pick<ServerSeason, 'id'>): Promise<ServerItem[]> {
    const which = typeof season === 'object' ? { seasonId: season.id } : { season };
    // Servers can also list the episodes that they don't have.
    const query = { userId: this.requireUser(), ...which, isMissing: false, Fields: 'ProviderIds' };
    return readServerItems(await this.call('GET', `/Shows/${segment(seriesId)}/Episodes`, { query }));
  }

  async item(itemId: string, fields = ITEM_FIELDS): Promise<ServerItem | null> {
    const path = `/Items/${segment(itemId)}`;
    return readServerItem(await this.getAsUser(path, path, { Fields: fields }));
  }

  /** Jellyfin 12 keeps a resume position for each version of a film, in an item with the file's id. */
  async otherVersions({ Id, fileIds = [] }: ServerItem): Promise<ServerItem[]> {
    const others = this.flavor === 'jellyfin' ? fileIds.filter((id) => id !== Id) : [];
    return (await Promise.all(others.map((id) => this.item(id).catch(() => null)))).flatMap((item) => item ?? []);
  }

  imageUrl(itemId: string, height = 450): string {
    return this.url(`/Items/${segment(itemId)}/Images/Primary`, { maxHeight: height, quality: 90 });
  }

  artUrl({ itemId, type, index = 0, tag }: ServerArtRef, width: number): string {
    const path = `/Items/${segment(itemId)}/Images/${type}${type === 'Backdrop' ? `/${index}` : ''}`;
    return this.url(path, { tag, maxWidth: width, quality: 90 });
  }

  /**
   * Returns the server's ids of a film or series, which may be in several libraries. Emby can be searched by ids,
   * Jellyfin only by names and years.
   */
  async lookup(title: ServerTitleQuery): Promise<string[]> {
    const kind = title.type === 'movie' ? 'Movie' : 'Series';
    const isJellyfin = this.flavor === 'jellyfin';
    for (const query of isJellyfin ? searchesByName(title, kind) : searchesById(title)) {
      const { items } = await this.items(query).catch((error: MediaServerError) => {
        // In a large library, the search by years may time out each time. It then counts as one without a result, since
        // the title's mark would otherwise be repeated forever, and all later marks would wait for it.
        if (query.years && error.isTimeout) return { items: [] };
        throw error;
      });
      const found = matchByIds(items, kind, { ...title, yearCheck: isJellyfin });
      if (found.length > 0) return found;
    }
    return [];
  }

  async lookupEpisode(seriesId: string, season: number, episode: number): Promise<string | null> {
    const ofSeason = await this.episodes(seriesId, season);
    if (ofSeason.length > 0 || season !== 1) return matchEpisode(ofSeason, season, episode);
    // Jellyfin leaves files such as "Series - 07.mkv" without a season. Beside a first season, they may be extras.
    return matchEpisode(await this.episodes(seriesId), undefined, episode);
  }

  /** Jellyfin expects the user in the query, Emby in the path. */
  private getAsUser(jellyfinPath: string, embyPath: string, query: Query = {}): Promise<unknown> {
    return this.flavor === 'jellyfin'
      ? this.call('GET', jellyfinPath, { query: { userId: this.requireUser(), ...query } })
      : this.call('GET', this.userPath(embyPath), { query });
  }
}

function searchesByName({ title = '', originalTitle = '', year }: ServerTitleQuery, kind: string): ServerItemQuery[] {
  const [name, original] = [title.trim(), originalTitle.trim()];
  if (!name) return [];
  const names = original && original.toLowerCase() !== name.toLowerCase() ? [name, original] : [name];
  const byName = names.map((searchTerm) => ({ types: [kind], searchTerm, fields: MATCH_FIELDS, limit: 25 }));
  // The server may have another name, such as "Star Wars" without the episode, or one in its own language.
  return year ? [...byName, { types: [kind], years: [year - 1, year, year + 1], fields: MATCH_FIELDS }] : byName;
}

function searchesById(title: ServerTitleQuery): ServerItemQuery[] {
  return PROVIDERS.flatMap((provider) => {
    const id = title[`${provider}Id`];
    if (!id) return [];
    return { types: ['Movie', 'Series'], anyProviderIdEquals: `${provider}.${id}`, fields: 'ProviderIds', limit: 10 };
  });
}
