import { expect, it } from "vitest";
import { memorySoundCapability } from "../../props/media-capability.ts";
import { type AlbumContext, playerAlbumScope, publishedPlayerPhotos } from "./published-album.ts";

const photo = (id: string, url = `https://photos.example/${id}`) => ({
  source_kind: "personal_photo",
  scene_uuid: id,
  uuid: id,
  url: [url],
});
const pictures = (picture_info: unknown) => ({ decoration_info: { picture_info } });
const room = (scene_info: object) => ({ roomId: "r", result: { scene_info } });

it("takes each personal photo once, and nothing else", () => {
  const rooms = [
    pictures([photo("a"), photo("b"), { source_kind: "artwork", url: 1 }]),
    pictures(null),
  ];
  const context = room({ ...pictures([photo("b")]), rooms });
  expect(publishedPlayerPhotos(context).map(({ id }) => id)).toEqual(["b", "a"]);
  expect(playerAlbumScope(context)).not.toBe(
    playerAlbumScope(room({ ...pictures([photo("c")]), rooms })),
  );
});

it.each<[AlbumContext, object]>([
  [{ ...room(pictures([])), publicAlbumScope: undefined }, { code: "identity-unavailable" }],
  [room({ rooms: [{}] }), { code: "contract-unavailable" }],
  [{}, { message: "请先打开房间" }],
  [room(pictures({})), { message: "房主照片数据无效" }],
  [room(pictures([{ ...photo("a"), uuid: "b" }])), { message: "房主照片身份无效" }],
  ...["http://photos.example/a", "https://me@photos.example/a", "/a"].map(
    (url): [AlbumContext, object] => [
      room(pictures([photo("a", url)])),
      { message: "房主照片地址无效" },
    ],
  ),
])("refuses a doubtful list (%#)", (context, error) => {
  expect(() => publishedPlayerPhotos(context)).toThrow(expect.objectContaining(error));
});

it("offers an album or a player only for what it can do", () => {
  const [album, player, computer] = ["album", "cd-player", "computer"].map((kind) => ({
    id: kind,
    kind,
  }));
  const soundTracks = [{ id: "", name: "", url: "javascript:1", period: "all" as const }];
  const facts = {
    memoryActions: [album],
    soundActions: [player, computer],
    soundTracks,
    computerVideoAvailable: true,
  };
  expect(
    [album, player, computer].map((action) => memorySoundCapability(action, facts)),
  ).toMatchObject([false, false, true].map((operation) => ({ state: "empty", operation })));
  const others = { ...facts, publishedPhotos: [1], localImportAvailable: true };
  expect(
    [album, computer].map((action) =>
      memorySoundCapability(action, { ...others, computerVideoAvailable: false }),
    ),
  ).toMatchObject([{ state: "ready", operation: true }, { operation: false }]);
  const memoryState = { active: true, action: album, loading: true };
  expect(memorySoundCapability(album, { ...facts, memoryState })).toMatchObject({
    state: "loading",
    pending: true,
  });
  expect(memorySoundCapability(album)).toBeUndefined();
});
