/** The events of browsing that an analytics provider may hear of, and all that each may say. */
export type PropertyRule =
  | { type: "integer"; minimum?: number; maximum?: number }
  | {
      type: "string";
      enum?: readonly string[];
      /** Must match the whole value; the lengths count only beside it. */
      pattern?: string;
      minLength?: number;
      maxLength?: number;
    };

export interface EventContract {
  producer: string;
  family: string;
  required: readonly string[];
  properties: Readonly<Record<string, PropertyRule>>;
}

type Rules = Record<string, PropertyRule>;

export const SOCIAL_FAMILY = "social_browse_v1";

const id: PropertyRule = { type: "string", pattern: "[\\w-]+", minLength: 1, maxLength: 64 };
const flag: PropertyRule = { type: "integer", minimum: 0, maximum: 1 };
/** From one of the page's fixed tables, such as that of the furniture's kinds. */
const code: PropertyRule = { type: "string", pattern: "[a-z_]+", minLength: 1, maxLength: 32 };
const duration_ms: PropertyRule = { type: "integer", minimum: 0, maximum: 86_400_000 };
const word = (...words: string[]): PropertyRule => ({ type: "string", enum: words });

function contract(required: Rules, optional: Rules = {}, family = SOCIAL_FAMILY): EventContract {
  const always = { ...required, viewer_kind: word("account", "guest") };
  const properties = { ...always, ...optional };
  return { producer: "client", family, required: Object.keys(always), properties };
}

const write = {
  operation_id: id,
  publication_id: id,
  outcome: word("success", "rejected", "unknown"),
};
const entry = {
  share_id: id,
  entry_source: word("initial", "share", "feed", "plaza_grid"),
  presentation_mode: word("opening"),
  visit_id: id,
};
const target = word("person", "pet");
/** What a visitor does in a room, from "requested" on. */
const experience = { surface: word("opening"), operation_id: id, stage: code };

export const contractRegistry: ReadonlyMap<unknown, EventContract> = new Map(
  Object.entries({
    home_view: contract({ view_id: id }, { surface: id }, "app"),
    app_usage_span: contract({ duration_ms }, {}, "app"),
    operation_begin: contract({ operation_id: id }),
    space_share_result: contract({
      operation_id: id,
      share_id: id,
      action: word("share", "copy"),
      outcome: word("success", "unknown", "canceled", "failed"),
    }),
    space_favorite_result: contract({
      ...write,
      action: word("favorite", "unfavorite"),
      result_state: word("enabled", "disabled", "unknown"),
    }),
    comment_submit_result: contract(write, { request_ref: id }),
    comments_view: contract({ view_id: id, publication_id: id }),
    author_page_view: contract({ view_id: id, share_id: id }),
    space_enter_requested: contract(entry, { publication_id: id }),
    space_enter_result: contract(
      { ...entry, outcome: word("presented", "failed", "canceled", "unknown"), duration_ms },
      { publication_id: id, error_code: word("load_failed") },
    ),
    space_foreground: contract(
      { visible: flag },
      { ...entry, publication_id: id, source_visit: id, source_surface: word("opening") },
    ),
    home_foreground: contract({ visible: flag }),
    plaza_foreground: contract(
      { owner: word("feed", "hex"), visible: flag },
      {
        plaza_id: id,
        surface: word("feed", "grid", "planet", "nearby"),
        share_id: id,
        reason: word("closed"),
      },
    ),
    space_switch_committed: contract({
      view_id: id,
      share_id: id,
      previous_share_id: id,
      source: word("feed"),
      direction: word("next", "previous"),
    }),
    plaza_journey: contract(
      {
        journey_id: id,
        journey: word("browse", "detail", "quick_build"),
        entry: word("plaza_grid", "scene_detail"),
        stage: word("begin", "shown", "exit"),
        visible: flag,
      },
      { result: word("entered", "returned", "canceled") },
    ),
    plaza_tile_impression: contract({
      view_id: id,
      share_id: id,
      position: { type: "integer", minimum: 0, maximum: 100_000 },
    }),
    character_action: contract({ ...experience, target, action_kind: code, action_code: code }),
    character_interaction: contract({
      surface: experience.surface,
      target,
      stage: code,
      view_id: id,
    }),
    space_object_interaction: contract({ ...experience, object_kind: code, action_code: code }),
    space_dance: contract({ ...experience, target }),
  }),
);
