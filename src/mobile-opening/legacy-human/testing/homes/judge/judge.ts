/** Says what is wrong with a body in an odd home. It knows how the home was built, and asks no engine. */
import { Box3, Matrix4, Vector3 } from "three";
import { CATEGORY } from "../../../../body/furniture-categories.ts";
import type { HomePiece, OddHome } from "../home.ts";
import type { BedTruth, PlantTruth, SeatTruth } from "../piece.ts";
import { type Body, jointOf, type Sinking, sinkings } from "./body.ts";
import { findFreeFloor, NIMBLE } from "./free-floor.ts";
import { firstCrossing, type Solid, solidsOf } from "./solids.ts";

/** "perhaps" where two people would disagree: then either answer is right. */
export type Possible = "yes" | "no" | "perhaps";

/** Where `reach` is asked with the wide one, anybody gets through; with the narrow one, nobody else does. */
const WIDE = 0.26;
const NARROW = 0.16;
/** Half of a gap through which every engine must lead. */
const GAP = 0.235;
/** With more places than these on its floor, a home is so large that narrower gaps needn't be found. */
const LARGE = { places: 8000, gap: 0.31 };
/** The legs of whoever sits higher don't reach down to the floor any more, as they must to get up; metres. */
const HIGHEST_SEAT = 0.68;
/** How deep the skin may lie in what bears it, and in anything else; metres. A head sinks into pillows. */
const SOFT = 0.09;
const HARD = 0.035;
/** Half the depth of a sitter's trunk: nobody has less than the first, or needs more than the second. */
const SLIM = 0.07;
const STOUT = 0.15;
/** How far somebody stands at most from what they are about to use; metres. */
const reachOf = ({ truth }: HomePiece) => (truth?.kind === "plant" ? 0.65 : 0.5);
/** How far a head may lie from the free part of a mattress. */
const PILLOWS = 0.6;
/** Nobody climbs onto what is higher; metres. */
const CLIMB = 0.29;
/** One gets into a bed over a side without boards, from no further along than this from its middle. */
const BESIDE = 0.5;
/** How far the back of whoever lies over a bed's middle reaches towards the head end. */
const BACK = 0.45;
const DOWN = new Vector3(0, -1, 0);

const horizontal = (vector: Vector3) => vector.setY(0).normalize();
const cm = (metres: number) => `${Math.round(100 * metres)} cm`;

/** From a point to a box, both seen from above and in the box's own frame. */
const planDistance = ({ min, max }: Box3, { x, z }: Vector3) =>
  Math.hypot(Math.max(min.x - x, 0, x - max.x), Math.max(min.z - z, 0, z - max.z));

export function createJudge({ root, areas, pieces }: OddHome, gait = NIMBLE) {
  const owners = new Map(
    pieces.flatMap(({ key, parts }) => parts.map((mesh) => [mesh as object, key] as const)),
  );
  const solids = solidsOf(root, (mesh) => owners.get(mesh) ?? "building");
  const floor = findFreeFloor(areas, solids, gait);
  const nameOf = (owner: string) => pieces.find(({ key }) => key === owner)?.form ?? owner;
  const local = ({ place }: HomePiece, point: Vector3) =>
    point.clone().applyMatrix4(new Matrix4().copy(place).invert());

  /** What the body is in, apart from a little of what bears it. */
  function stuckIn(body: Body, bearer?: string, isMoving = false): string | undefined {
    const allowed = ({ owner, limb }: Sinking) => {
      if (owner !== bearer) return HARD;
      return limb === "Head" ? Infinity : SOFT;
    };
    const worst = sinkings(body, solids, isMoving)
      .filter((sinking) => sinking.depth > allowed(sinking))
      .sort((a, b) => b.depth - a.depth)[0];
    return worst && `${worst.limb} ${cm(worst.depth)} in ${nameOf(worst.owner)}`;
  }

  function stands(body: Body, at: Vector3): string | undefined {
    const height = floor.height(at);
    if (height === undefined) return "stands outside the house";
    const above = at.y - height;
    if (Math.abs(above) > 0.05) return `stands ${cm(above)} above the floor`;
    return stuckIn(body, "building");
  }

  /** The same on the way, over steps and low things too. Whoever gets into furniture has it for a bearer. */
  function passes(body: Body, at: Vector3, bearer?: string): string | undefined {
    const around = [-0.3, 0, 0.3].flatMap((x) =>
      [-0.3, 0, 0.3].map((z) => at.clone().add(new Vector3(x, 0, z))),
    );
    const heights = around.flatMap((point) => floor.height(point) ?? []);
    if (floor.height(at) === undefined) return "leaves the house";
    const [above, below] = [at.y - Math.max(...heights), Math.min(...heights) - at.y];
    const isOnThing = () =>
      around.some((point) => {
        const [over, under] = [point.clone().setY(at.y + 0.2), point.clone().setY(at.y - 0.05)];
        return firstCrossing(solids, over, under);
      });
    if (!bearer && below > 0.05) return `is ${cm(below)} in the floor`;
    if (!bearer && above > 0.05 && (above > CLIMB || !isOnThing()))
      return `is ${cm(above)} off the floor`;
    return stuckIn(body, bearer ?? "building", true);
  }

  /** Whoever lives in a home isn't shut in behind a bed. */
  function livesAt(body: Body, at: Vector3): string | undefined {
    const part = floor.reach(at, NARROW).length / floor.largestPart(NARROW);
    const shutIn = `is shut in on ${Math.round(100 * part)} % of the largest part`;
    return stands(body, at) ?? (part < 0.5 ? shutIn : undefined);
  }

  /** That the surface below the hips is the piece's own, and near. */
  function isBorne(body: Body, { key }: HomePiece): string | undefined {
    const hips = ["Hips", "LeftUpLeg", "RightUpLeg"].map((name) => jointOf(body, name));
    // One may lie over the gap between two mattresses, or sit over one between slats.
    const [below] = [...hips, hips[0].clone().lerp(jointOf(body, "LeftLeg"), 0.1)]
      .flatMap((hip) => firstCrossing(solids, hip, hip.clone().addScaledVector(DOWN, 3)) ?? [])
      .sort((a, b) => a.distance - b.distance);
    if (below?.owner !== key) return `borne by ${below ? nameOf(below.owner) : "nothing"}`;
    return below.distance > 0.24 ? `floats ${cm(below.distance)} above it` : undefined;
  }

  /** A head that lies in a pillow has its face free; one in a board hasn't. */
  function isCovered(body: Body): string | undefined {
    const face = jointOf(body, "Head").addScaledVector(DOWN, -0.06);
    const above = firstCrossing(solids, face, face.clone().addScaledVector(DOWN, -0.4));
    return above && `the head is under ${nameOf(above.owner)}`;
  }

  function lies(body: Body, piece: HomePiece, { mattress, heads }: BedTruth): string | undefined {
    if (!heads.length) return "nobody can lie here";
    const [hips, head, ...feet] = ["Hips", "Head", "LeftFoot", "RightFoot"].map((name) =>
      local(piece, jointOf(body, name)),
    );
    const foot = feet[0].lerp(feet[1], 0.5);
    if (planDistance(mattress, hips) > 0.02) return "the hips are beside the mattress";
    if (planDistance(mattress, head) > PILLOWS) return "the head is beyond the mattress";
    if (planDistance(mattress, foot) > 0.25) return "the feet are beyond the mattress";
    if (Math.abs(head.y - hips.y) > 0.35 || Math.abs(foot.y - hips.y) > 0.3) return "isn't level";
    const direction = horizontal(head.sub(foot));
    if (!heads.some((way) => way.dot(direction) > 0.9)) return "lies the wrong way";
    return isCovered(body) ?? isBorne(body, piece) ?? stuckIn(body, piece.key);
  }

  function sits(body: Body, piece: HomePiece, { cushion, fronts }: SeatTruth): string | undefined {
    if (!fronts.length) return "nobody can sit here";
    const [hips, ...joints] = [
      ...["Hips", "LeftUpLeg", "RightUpLeg", "LeftLeg", "RightLeg", "LeftFoot", "RightFoot"],
    ].map((name) => local(piece, jointOf(body, name)));
    const [leftHip, rightHip, leftKnee, rightKnee, leftFoot, rightFoot] = joints;
    if (planDistance(cushion, hips) > 0.05) return "the hips are beside the seat";
    const above = hips.y - cushion.max.y;
    if (above < -0.05 || above > 0.2) return `the hips are ${cm(above)} above the seat`;
    const gaze = horizontal(leftKnee.add(rightKnee).sub(leftHip).sub(rightHip));
    if (!fronts.some((way) => way.dot(gaze) > 0.82)) return "looks the wrong way";
    if (Math.min(leftFoot.y, rightFoot.y) < -0.02) return "the feet are in the floor";
    return isBorne(body, piece) ?? stuckIn(body, piece.key);
  }

  /** `landing` is where the water ends, which may be on leaves over the soil if those are watered, too. */
  function waters(
    body: Body,
    piece: HomePiece,
    truth: PlantTruth,
    landing?: Vector3,
    mayWaterLeaves = false,
  ) {
    const { soil, radius } = truth;
    if (!soil) return "this can't be watered";
    if (!landing) return "no water comes";
    const end = local(piece, landing).sub(soil);
    if (Math.hypot(end.x, end.z) > radius + 0.02) return `the water lands ${cm(end.length())} off`;
    if (end.y > 0.08 && !mayWaterLeaves) return `the water lands ${cm(end.y)} above the soil`;
    return stuckIn(body, piece.key);
  }

  /** How far a place is from where one would sit, lie or water, seen from above. */
  function distanceToUse({ truth, place }: HomePiece): (point: Vector3) => number {
    const inverse = new Matrix4().copy(place).invert();
    return (point) => {
      const near = point.clone().applyMatrix4(inverse);
      if (truth?.kind === "bed") return planDistance(truth.mattress, near);
      if (truth?.kind === "seat") return planDistance(truth.cushion, near);
      return truth?.soil ? Math.hypot(near.x - truth.soil.x, near.z - truth.soil.z) : Infinity;
    };
  }

  /** Whether a way from here leads to a piece. */
  function leadsTo(from: Vector3, piece: HomePiece): Possible {
    const distance = distanceToUse(piece);
    const isNear = (radius: number, reach: number) =>
      floor.reach(from, radius).some((point) => distance(point) < reach);
    if (isNear(WIDE, reachOf(piece))) return "yes";
    return isNear(NARROW, 1) ? "perhaps" : "no";
  }

  /** A pet may lie on furniture, but not in it. */
  function petRoams(at: Vector3, [hips, chest]: readonly [Vector3, Vector3]): string | undefined {
    if (floor.height(at) === undefined) return "leaves the house";
    const hit = firstCrossing(solids, hips, chest);
    return hit && `is in ${nameOf(hit.owner)}`;
  }

  function petStands(at: Vector3, spine: readonly [Vector3, Vector3]): string | undefined {
    const above = at.y - (floor.height(at) ?? at.y);
    if (Math.abs(above) > 0.05) return `stands ${cm(above)} above the floor`;
    return petRoams(at, spine);
  }

  /** Whether none of these lines, in a piece's own frame, runs through anything else. */
  function areFree({ key, place }: HomePiece, lines: readonly (readonly [Vector3, Vector3])[]) {
    const others = solids.filter(({ owner }) => owner !== key);
    return lines.every(
      ([from, to]) =>
        !firstCrossing(others, from.clone().applyMatrix4(place), to.clone().applyMatrix4(place)),
    );
  }

  /** Whether a sitter of some girth finds room between what stands around the seat. */
  function hasRoomToSit(piece: HomePiece, { cushion, fronts }: SeatTruth, girth: number): boolean {
    const [middle, size] = [cushion.getCenter(new Vector3()), cushion.getSize(new Vector3())];
    return fronts.some((front) => {
      const half = Math.abs(front.x) * size.x + Math.abs(front.z) * size.z;
      const side = new Vector3(front.z, 0, -front.x);
      return [0.15, 0.25, 0.35, 0.5].some((fromBack) => {
        const at = (ahead: number, aside: number, y: number) =>
          middle
            .clone()
            .addScaledVector(front, fromBack - half / 2 + ahead)
            .addScaledVector(side, aside)
            .setY(y);
        const top = cushion.max.y;
        const trunk = [
          [-girth, 0],
          [girth, 0],
          [0, -girth],
          [0, girth],
        ].map(
          ([ahead, aside]) => [at(ahead, aside, top + 0.08), at(ahead, aside, top + 0.85)] as const,
        );
        const legs = [-0.1, 0.1].flatMap((aside) => {
          const knee = at(0.4 + girth / 2, aside, top + girth / 2);
          return [
            [at(0, aside, top + 0.06), knee],
            [knee, at(0.4, aside, 0.12)],
          ] as const;
        });
        return fromBack < half && areFree(piece, [...trunk, ...legs]);
      });
    });
  }

  function hasRoomToLie(piece: HomePiece, { mattress, heads }: BedTruth, girth: number): boolean {
    const [middle, size] = [mattress.getCenter(new Vector3()), mattress.getSize(new Vector3())];
    return heads.some((head) => {
      const half = (Math.abs(head.x) * size.x + Math.abs(head.z) * size.z) / 2;
      const lines = [0.1, girth].flatMap((above) =>
        [-girth, 0, girth].map((aside) => {
          const at = (along: number) =>
            middle
              .clone()
              .add(new Vector3(head.z * aside, 0, -head.x * aside))
              .addScaledVector(head, along)
              .setY(mattress.max.y + above);
          return [at(0.1 - half), at(half - 0.1)] as const;
        }),
      );
      return areFree(piece, lines);
    });
  }

  function hasRoom(piece: HomePiece, girth: number): boolean {
    const { truth } = piece;
    if (truth?.kind === "seat") return hasRoomToSit(piece, truth, girth);
    if (truth?.kind === "bed") return hasRoomToLie(piece, truth, 2 * girth);
    return truth?.soil !== undefined;
  }

  /** Whether somebody who stands here can go to a piece and use it. */
  function isUsable(from: Vector3, piece: HomePiece): Possible {
    if (!hasRoom(piece, SLIM)) return "no";
    const way = leadsTo(from, piece);
    return way === "yes" && !hasRoom(piece, STOUT) ? "perhaps" : way;
  }

  const boxOf = ({ key }: HomePiece) =>
    solids
      .filter(({ owner }) => owner === key)
      .reduce((all, { box }) => all.union(box), new Box3());

  /** Tells of a place on the floor whether one can get into a bed from there. */
  function besideBed({ key, place }: HomePiece, { mattress, heads }: BedTruth) {
    const inverse = new Matrix4().copy(place).invert();
    const own = solids.filter(({ owner }) => owner === key);
    const middle = new Vector3(0, mattress.max.y + 0.2, 0);
    return (point: Vector3): boolean => {
      const from = point.clone().applyMatrix4(inverse).setY(middle.y);
      if (!heads.some((head) => Math.abs(head.dot(from)) < BESIDE)) return false;
      return !firstCrossing(own, from.applyMatrix4(place), middle.clone().applyMatrix4(place));
    };
  }

  /** Half of the narrowest gap on a way from here. */
  const gapFrom = (from: Vector3) =>
    floor.reach(from, GAP).length > LARGE.places ? LARGE.gap : GAP;

  /** Whether a way leads to where a piece is used from: not behind a seat's back, or a wall. */
  function hasApproach(from: Vector3, piece: HomePiece): boolean {
    const { truth, place } = piece;
    const [distance, box] = [distanceToUse(piece), boxOf(piece)];
    const middle = box.getCenter(new Vector3());
    const building = solids.filter(({ owner }) => owner === "building");
    const fronts = truth?.kind === "seat" ? truth.fronts : [];
    const ways = fronts.map((front) => front.clone().transformDirection(place));
    const isBeside = truth?.kind === "bed" && besideBed(piece, truth);
    return floor.reach(from, gapFrom(from)).some((point) => {
      const gap = planDistance(box, point);
      // A round bed's mattress reaches further than what one lies on.
      const reach = isBeside ? Math.min(gap, distance(point)) : distance(point);
      if (reach > reachOf(piece) || gap > 0.7) return false;
      if (isBeside && !isBeside(point)) return false;
      const side = horizontal(point.clone().sub(middle));
      if (ways.length && !ways.some((way) => way.dot(side) > -0.3)) return false;
      const low = point.clone().setY(point.y + 0.25);
      return !firstCrossing(building, low, box.clampPoint(low, new Vector3()).setY(low.y));
    });
  }

  /** The height of what lies under a piece's middle, beneath any roof of its own. */
  function heightInMiddle(piece: HomePiece): number | undefined {
    const box = boxOf(piece);
    const [top, bottom] = [box.getCenter(new Vector3()), box.getCenter(new Vector3())];
    const own = solids.filter(({ owner }) => owner === piece.key);
    top.y = Math.min(box.max.y + 0.02, box.min.y + 1);
    return firstCrossing(own, top, bottom.setY(box.min.y))?.point.y;
  }

  /** The middle of a seat's corners between two heights, if it has enough there. */
  function middleOfCorners({ parts }: HomePiece, bottom: number, top: number) {
    const corners = parts.flatMap((mesh) => {
      const { position } = mesh.geometry.attributes;
      return Array.from({ length: position.count }, (_, at) =>
        new Vector3().fromBufferAttribute(position, at).applyMatrix4(mesh.matrixWorld),
      ).filter(({ y }) => y > bottom && y < top);
    });
    const sum = corners.reduce((all, point) => all.add(point), new Vector3());
    return corners.length < 12 ? undefined : sum.divideScalar(corners.length);
  }

  /** The same of a bed's boards, by their size: a tall one has no corner there. */
  function middleOfBoards({ key }: HomePiece, bottom: number, top: number) {
    const sum = new Vector3();
    let total = 0;
    for (const { box } of solids.filter(({ owner }) => owner === key)) {
      const { x, z } = box.getSize(new Vector3());
      const height = Math.min(top, box.max.y) - Math.max(bottom, box.min.y);
      const size = Math.max(0, height) * Math.hypot(x, z);
      sum.addScaledVector(box.getCenter(new Vector3()), size);
      total += size;
    }
    return total ? sum.divideScalar(total) : undefined;
  }

  /** On which side of a piece most of what rises above its seat or mattress stands, if on any. */
  function raisedSide(piece: HomePiece): Vector3 | undefined {
    const surface = heightInMiddle(piece) ?? Infinity;
    const middleOf = piece.truth?.kind === "bed" ? middleOfBoards : middleOfCorners;
    const box = boxOf(piece);
    const size = box.getSize(new Vector3());
    const off = middleOf(piece, surface + 0.19, surface + 0.75)
      ?.sub(box.getCenter(new Vector3()))
      .setY(0);
    if (!off || off.length() < 0.12 * Math.min(size.x, size.z)) return undefined;
    return off.transformDirection(new Matrix4().copy(piece.place).invert());
  }

  /** Why an engine may refuse a piece if it goes by the piece's own shape; nothing where it may not. */
  function excuseFor(from: Vector3, piece: HomePiece): string | undefined {
    const { truth } = piece;
    if (!hasRoom(piece, STOUT)) return "no room for a body";
    if (!hasApproach(from, piece)) return "no way there";
    if (truth?.kind === "plant") return undefined;
    const back = raisedSide(piece);
    if (truth?.kind === "bed") {
      const { heads, mattress } = truth;
      if (!back || !heads.some((head) => head.dot(back) > 0.7)) return "no raised head end";
      const shoulders = heads.map((head) => head.clone().multiplyScalar(BACK));
      const isFree = shoulders.some((point) => planDistance(mattress, point) === 0);
      return isFree ? undefined : "cushions under the back";
    }
    const height = (heightInMiddle(piece) ?? -Infinity) - (floor.height(from) ?? 0);
    if (height < 0.22 || height > 0.72) return "no seat in its middle";
    if (height > HIGHEST_SEAT) return "too high to get down from";
    const isMisleading = back && !truth?.fronts.some((front) => front.dot(back) < -0.7);
    return piece.category === CATEGORY.chair && isMisleading ? "raised at its front" : undefined;
  }

  /** Where anybody can walk to and stand well. */
  function openFloor(start: Vector3): Vector3[] {
    /** Nobody is sent to the edge of a step. */
    const isLevelAround = ({ x, y, z }: Vector3) =>
      [-0.3, 0.3].every(
        (off) =>
          floor.height(new Vector3(x + off, y, z)) === y &&
          floor.height(new Vector3(x, y, z + off)) === y,
      );
    return floor
      .reach(start, WIDE)
      .filter((point) => floor.clearance(point) > 0.33 && isLevelAround(point));
  }

  /** The farthest places that anybody can walk to: on the same level, and beyond a step. */
  function placesFrom(start: Vector3): { point: Vector3; isLevel: boolean }[] {
    const open = openFloor(start)
      .filter((point) => point.distanceTo(start) > 0.8)
      .sort((a, b) => b.distanceTo(start) - a.distanceTo(start));
    const height = floor.height(start);
    return [true, false].flatMap((isLevel) => {
      const point = open.find(({ y }) => (y === height) === isLevel);
      return point ? [{ point, isLevel }] : [];
    });
  }

  /** Places to go to one after the other, each as far from all before as can be. */
  function tourFrom(start: Vector3, count: number): Vector3[] {
    const open = openFloor(start);
    const tour = [start];
    const apart = (point: Vector3) => Math.min(...tour.map((stop) => stop.distanceTo(point)));
    while (tour.length <= count) {
      const next = open.reduce((best, point) => (apart(point) > apart(best) ? point : best), start);
      if (apart(next) < 0.8) break;
      tour.push(next);
    }
    return tour.slice(1);
  }

  /** The bed, seat or plant whose place this is, seen from above. */
  const pieceAt = ({ x, z }: Vector3) =>
    pieces.find(({ key, truth }) => {
      const isOver = ({ owner, box: { min, max } }: Solid) =>
        owner === key && x > min.x && x < max.x && z > min.z && z < max.z;
      return truth && solids.some(isOver);
    })?.key;

  return {
    floor,
    stands,
    passes,
    livesAt,
    lies,
    sits,
    waters,
    petStands,
    petRoams,
    isUsable,
    excuseFor,
    leadsToPlace: (from: Vector3, to: Vector3) =>
      floor.reach(from, Math.max(WIDE, gapFrom(from))).some((point) => point.distanceTo(to) < 0.06),
    placesFrom,
    tourFrom,
    pieceAt,
  };
}

export type Judge = ReturnType<typeof createJudge>;
