/** A person as a silhouette, seen from behind. */
export interface Figure {
  coat?: 'long' | 'short' | 'cape' | 'dress' | 'skirt';
  hat?: 'brim' | 'cap' | 'top' | 'hood' | 'western' | 'helmet';
  hair?: 'long' | 'bun' | 'short' | 'tail';
  holds?: 'lantern' | 'umbrella' | 'staff' | 'sword' | 'case' | 'oar' | 'pole' | 'balloon' | 'rifle';
  pose?: 'stand' | 'walk' | 'run' | 'sit' | 'point' | 'sing';
  /** From 0 for a small child to 1 for an adult, the default. Children have a larger head and shorter legs. */
  age?: number;
}

export type Point = [number, number];

/**
 * Sizes are in units of about one figure height: y is 0 at the ground and grows upwards, and x is
 * 0 at the centre. Each limb lists its root, its bend and its end. The second arm is the one at
 * positive x, and its end places the held object.
 */
export interface Bones {
  head: number;
  crown: number;
  shoulder: number;
  wide: number;
  hip: number;
  legs: [Point[], Point[]];
  arms: [Point[], Point[]];
  lean: number;
}

/**
 * Crown and head add up to 0.995 at every age, so `age` changes the proportions but not the
 * height: a child comes out as tall as an adult. At age 1 the head is 0.058 and the hip 0.5; at
 * age 0 they are 0.1 and 0.4. Values outside 0 to 1 are not clamped.
 */
export function bonesOf(figure: Figure): Bones {
  const child = 1 - (figure.age ?? 1);
  const head = 0.058 + child * 0.042;
  const crown = 0.995 - head;
  const shoulder = crown - head * 1.62;
  const wide = 0.094 - child * 0.01;
  const hip = 0.5 - child * 0.1;
  const pose = figure.pose ?? 'stand';
  // Arms start slightly below the shoulder line, and `down` is about where a hanging hand ends,
  // just under the hip.
  const s = shoulder - 0.012;
  const down = hip - 0.015;
  // Pointing and singing have no entry here, so they use the standing legs through the fallback
  // below. The sitting legs start at 0.1 instead of `hip`, which is the height to which `drawBody`
  // lowers the torso.
  const legs: Record<string, [Point[], Point[]]> = {
    stand: [
      [
        [-0.036, hip],
        [-0.042, hip * 0.52],
        [-0.04, 0.03],
      ],
      [
        [0.036, hip],
        [0.054, hip * 0.52],
        [0.068, 0.022],
      ],
    ],
    walk: [
      [
        [-0.02, hip],
        [-0.028, hip * 0.5],
        [-0.125, 0.055],
      ],
      [
        [0.02, hip],
        [0.083, hip * 0.55],
        [0.088, 0.022],
      ],
    ],
    run: [
      [
        [-0.02, hip],
        [-0.045, hip * 0.52],
        [-0.22, hip * 0.6],
      ],
      [
        [0.02, hip],
        [0.15, hip * 0.78],
        [0.145, 0.1],
      ],
    ],
    sit: [
      [
        [-0.02, 0.1],
        [0.15, 0.2],
        [0.2, 0.03],
      ],
      [
        [0.02, 0.1],
        [0.19, 0.16],
        [0.27, 0.025],
      ],
    ],
  };
  const arms: Record<string, [Point[], Point[]]> = {
    stand: [
      [
        [-wide, s],
        [-wide - 0.026, s - 0.155],
        [-wide - 0.006, down],
      ],
      [
        [wide, s],
        [wide + 0.03, s - 0.155],
        [wide + 0.018, down + 0.01],
      ],
    ],
    walk: [
      [
        [-wide, s],
        [-wide - 0.045, s - 0.15],
        [-wide - 0.03, down + 0.02],
      ],
      [
        [wide, s],
        [wide + 0.004, s - 0.16],
        [wide + 0.075, down + 0.05],
      ],
    ],
    run: [
      [
        [-wide, s],
        [-wide - 0.1, s - 0.11],
        [-wide - 0.01, s - 0.2],
      ],
      [
        [wide, s],
        [wide + 0.05, s - 0.15],
        [wide + 0.17, s - 0.05],
      ],
    ],
    sit: [
      [
        [-wide, s],
        [-wide - 0.055, s - 0.15],
        [-wide - 0.09, s - 0.33],
      ],
      [
        [wide, s],
        [wide + 0.03, s - 0.15],
        [wide + 0.1, s - 0.22],
      ],
    ],
    point: [
      [
        [-wide, s],
        [-wide - 0.026, s - 0.155],
        [-wide - 0.006, down],
      ],
      [
        [wide, s],
        [wide + 0.12, s + 0.055],
        [wide + 0.24, s + 0.14],
      ],
    ],
    sing: [
      [
        [-wide, s],
        [-wide - 0.13, s + 0.01],
        [-wide - 0.22, s + 0.14],
      ],
      [
        [wide, s],
        [wide + 0.06, s - 0.12],
        [wide - 0.02, s + 0.03],
      ],
    ],
  };
  // These objects need a lifted hand, so `raised` replaces the second arm of whatever pose is set.
  // A sword, case or rifle keeps the pose's own arm.
  const isRaised = ['lantern', 'umbrella', 'staff', 'pole', 'oar', 'balloon'].includes(figure.holds ?? '');
  const raised: Point[] = [
    [wide, s],
    [wide + 0.065, s - 0.12],
    [wide + 0.1, s + 0.01],
  ];
  const [left, right] = arms[pose] ?? arms.stand!;
  return {
    head,
    crown,
    shoulder,
    wide,
    hip,
    legs: legs[pose] ?? legs.stand!,
    arms: [left, isRaised ? raised : right],
    lean: pose === 'run' ? 0.16 : pose === 'walk' ? 0.03 : 0,
  };
}
