/** An author's space in the page's address. It records an intent: whoever follows it checks all anew. */
import { isProfileId } from "../../feed/room-presentation.ts";
import { isSceneId } from "../../reads/share-locator.ts";
import { editAddress, type PageAddress } from "../page-address.ts";

export interface AuthorSpaceBookmark {
  userId: string;
  spaceId?: string;
}

const PROFILE_KEY = "social-profile";
const SPACE_KEY = "social-space";

const isBookmark = (place: Partial<AuthorSpaceBookmark>): place is AuthorSpaceBookmark =>
  isProfileId(place.userId) && (place.spaceId === undefined || isSceneId(place.spaceId));

export function readAuthorSpaceBookmark(url: string | URL): AuthorSpaceBookmark | null {
  const query = new URL(url).searchParams;
  const [userId, ...otherUsers] = query.getAll(PROFILE_KEY);
  const [spaceId, ...otherSpaces] = query.getAll(SPACE_KEY);
  const place = spaceId === undefined ? { userId } : { userId, spaceId };
  return otherUsers.length + otherSpaces.length === 0 && isBookmark(place) ? place : null;
}

/** Takes the bookmark out of a page address. */
export function dropBookmark({ searchParams }: URL): void {
  searchParams.delete(PROFILE_KEY);
  searchParams.delete(SPACE_KEY);
}

/** Null clears it. True when the address now says so. */
export function writeAuthorSpaceBookmark(
  place: Partial<AuthorSpaceBookmark> | null,
  { page = location, history = window.history }: Partial<PageAddress> = {},
): boolean {
  if (place && !isBookmark(place)) return false;
  return editAddress({ page, history }, (url) => {
    dropBookmark(url);
    if (place?.userId) url.searchParams.set(PROFILE_KEY, place.userId);
    if (place?.spaceId) url.searchParams.set(SPACE_KEY, place.spaceId);
  });
}
