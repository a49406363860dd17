/*
 * Assembles GLSL as strings and splices it into the shaders that three hands to a material's
 * compile hook. One function swaps the lit colour for a styled one, the other turns a mesh into
 * its outline. The toon, painterly and toy code goes into the same program, and a uniform picks
 * the branch while drawing. Both functions pass on the shared uniform objects themselves, so a
 * changed setting shows without a new compile.
 */
import type { WebGLProgramParametersWithUniforms } from "three";
import { illustrationUniforms } from "./illustration-settings.ts";

/** Colour tools. The styles are tuned to take the linear albedo and to answer in display values. */
const TOOLS = `
float scLuma( vec3 c ) { return dot( c, vec3( 0.299, 0.587, 0.114 ) ); }
vec3 scSaturate( vec3 c, float s ) { return mix( vec3( scLuma( c ) ), c, s ); }
vec3 scPosterize( vec3 c, float k ) { return floor( c * k + 0.5 ) / k; }
vec3 scContrast( vec3 c, float k ) { return ( c - 0.5 ) * k + 0.5; }
vec3 scToLinear( vec3 c ) {
  return mix( pow( ( c + 0.055 ) / 1.055, vec3( 2.4 ) ), c / 12.92, vec3( lessThan( c, vec3( 0.04045 ) ) ) );
}
`;

/** `k`, `f`, `a`: amounts of key, fill and ambient light. */
const TOON = `
vec3 scToon( vec3 albedo, float ndl, float rim, float k, float f, float a ) {
  float lit = clamp( ndl * mix( 0.56, 1.42, 0.5 * k ) + 0.16 * a + 0.10 * f, 0.0, 1.0 );
  float band = floor( lit * sc_levels ) / max( sc_levels - 1.0, 1.0 );
  vec3 tint = mix( vec3( 0.82, 0.84, 0.92 ), vec3( 1.0 ), band );
  vec3 c = albedo * mix( 0.92, 1.12, band ) * tint;
  c += vec3( 0.42, 0.48, 0.72 ) * pow( rim, 2.4 ) * 0.18;
  c = max( c, albedo * ( 0.38 + 0.12 * a + 0.08 * f ) ) * sc_brightness;
  c = mix( c, scContrast( c, 1.28 ), sc_colorBoost );
  c = mix( c, scSaturate( c, 1.18 ), sc_colorBoost );
  return mix( c, scPosterize( c, 5.0 ), 0.65 * sc_flatness );
}
`;

/**
 * The strokes are sine waves over the world position, so they stay put in the room while a
 * character moves through them. `hand` blends smooth light with light in thirds: light 0.5 gives
 * 0.474 smooth and 0.667 stepped, and with paintBlock 0.25 about 0.52. The last line softens the
 * brightness setting: 1.28 multiplies by about 1.21.
 */
const PAINTERLY = `
vec3 scPainterly( vec3 albedo, float ndl, float rim, float k, float f, float a ) {
  vec3 p = scWorldPosition;
  float stroke = 0.035 * sin( 2.4 * ( p.x + 0.52 * p.y ) ) + 0.024 * sin( 3.1 * ( p.z - 0.36 * p.y ) );
  float light = ndl * mix( 0.55, 1.32, 0.5 * k ) + 0.10 * a + 0.04 * f + stroke * sc_paintStroke;
  light = clamp( light, 0.0, 1.0 );
  float hand = mix( smoothstep( 0.08, 0.95, light ), floor( 3.0 * light + 0.5 ) / 3.0, sc_paintBlock );
  vec3 base = scSaturate( albedo, 0.92 * sc_saturation );
  base = mix( base, scPosterize( base, 7.0 ), 0.22 * sc_paintBlock + 0.12 * sc_flatness );
  vec3 shadow = mix( vec3( 0.82, 0.82, 0.88 ), vec3( 0.70, 0.66, 0.78 ), sc_paintShadowTint );
  vec3 warm = mix( vec3( 1.0 ), vec3( 1.08, 1.01, 0.91 ), sc_paintWarmth );
  vec3 c = base * mix( 0.84 + 0.08 * a + 0.06 * f, 1.12, hand ) * mix( shadow, warm, hand );
  c = max( c, base * ( 0.34 + 0.10 * a + 0.08 * f ) );
  c += vec3( 0.72, 0.70, 0.82 ) * pow( rim, 2.6 ) * ( 0.035 + 0.035 * sc_paintShadowTint );
  c += vec3( 1.0, 0.88, 0.68 ) * smoothstep( 0.72, 1.0, hand ) * 0.05 * sc_paintWarmth;
  c += stroke * sc_paintStroke * vec3( 0.035, 0.032, 0.030 );
  c = mix( c, scContrast( c, 1.08 ), 0.32 * sc_colorBoost );
  return c * mix( sc_brightness, 1.0, 0.24 );
}
`;

/**
 * Ambient light is added to the key light before the curve, which keeps shadows light. With the
 * toy style's values a face turned away from the key light still gets a `wrap` of about 0.76, and
 * the clamp to 1 is reached at an `ndl` of about 0.29. The max before sqrt matters because a
 * saturation factor above 1 can push a channel below 0, where sqrt is undefined.
 */
const TOY = `
vec3 scToy( vec3 albedo, float ndl, float rim, float k, float f, float a ) {
  float wrap = ndl * mix( 0.82, 0.58, sc_toySoftness ) * mix( 0.58, 1.36, 0.5 * k );
  wrap = clamp( wrap + mix( 0.28, 0.48, sc_toySoftness ) * a + 0.04 * f, 0.0, 1.0 );
  float soft = smoothstep( 0.02, 1.0, wrap );
  vec3 base = scSaturate( albedo, mix( 0.86, 1.04, clamp( sc_saturation, 0.0, 1.4 ) ) );
  base = mix( base, vec3( scLuma( base ) ), 0.04 + 0.08 * sc_toyPastel );
  base = mix( base, sqrt( max( base, 0.0 ) ), 0.16 * sc_toyPastel );
  vec3 c = base * mix( mix( 0.80, 0.90, sc_toySoftness ), 1.08, soft );
  c *= mix( vec3( 0.88, 0.90, 0.94 ), vec3( 1.0 ), soft );
  c += vec3( 1.0, 0.96, 0.88 ) * smoothstep( 0.64, 1.0, ndl ) * 0.055;
  c += vec3( 0.78, 0.84, 0.95 ) * pow( rim, 2.8 ) * ( 0.04 + 0.08 * sc_toySoftness );
  float sheen = smoothstep( 0.36, 0.92, scLuma( c ) ) * smoothstep( 0.28, 1.0, rim );
  c += vec3( 1.0, 0.98, 0.92 ) * sheen * 0.10 * sc_toySheen;
  c = mix( c, scContrast( c, 0.92 ), 0.22 );
  c = mix( c, scPosterize( c, 10.0 ), 0.12 * sc_flatness );
  c = mix( c, scContrast( c, 1.04 ), 0.18 * sc_colorBoost );
  return c * mix( sc_brightness, 1.0, 0.38 );
}
`;

/** Rounding may take `view` on `normal` above 1, and powers of a negative rim are undefined. */
const SHADE = `
vec3 scShade( vec3 albedo, vec3 normal, vec3 view, vec3 light ) {
  float k = clamp( sc_keyLightPower / 2.15, 0.0, 2.5 );
  float f = clamp( sc_fillLightPower / 0.8, 0.0, 2.5 );
  float a = clamp( sc_ambientLightPower / 1.05, 0.0, 2.5 );
  albedo = scSaturate( albedo, sc_saturation );
  albedo = mix( albedo, scPosterize( albedo, 6.0 ), sc_flatness );
  float yaw = radians( sc_lightYaw );
  light.xz = vec2( cos( yaw ) * light.x + sin( yaw ) * light.z, cos( yaw ) * light.z - sin( yaw ) * light.x );
  float ndl = max( dot( normalize( normal ), normalize( light ) ), 0.0 );
  float rim = 1.0 - clamp( dot( normalize( normal ), normalize( view ) ), 0.0, 1.0 );
  vec3 c;
  if ( sc_styleMode > 1.5 ) c = scToy( albedo, ndl, rim, k, f, a );
  else if ( sc_styleMode > 0.5 ) c = scPainterly( albedo, ndl, rim, k, f, a );
  else c = scToon( albedo, ndl, rim, k, f, a );
  return clamp( c, 0.0, 1.0 );
}
`;

/** Brighter and tinted like the room. */
const ENVIRONMENT = `
vec3 scEnvironment( vec3 sky, vec3 ground, vec3 keyLight ) {
  vec3 luma = vec3( 0.2126, 0.7152, 0.0722 );
  float ambient = dot( ( sky + ground ) * 0.5, luma );
  float key = dot( keyLight, luma );
  vec3 tint = mix( vec3( 1.0 ), clamp( keyLight / max( key, 0.01 ), 0.8, 1.2 ), 0.22 );
  return clamp( 0.66 + 0.65 * ambient + 0.08 * key, 0.7, 1.2 ) * tint;
}
`;

/**
 * Made from the keys of the shared uniforms, so a parameter added to the defaults is declared here
 * without further work. Each is a float, `levels` and the style mode too.
 */
const UNIFORMS = Object.keys(illustrationUniforms)
  .map((name) => `uniform float ${name};\n`)
  .join("");

/**
 * The order counts: GLSL needs a name declared before its use, so the uniforms and the varying
 * come first, then the tools, then the styles that call them, then scShade, which calls the
 * styles.
 */
const DECLARATIONS = `${UNIFORMS}varying vec3 scWorldPosition;\n${TOOLS}${TOON}${PAINTERLY}${TOY}${SHADE}${ENVIRONMENT}`;

/**
 * project_vertex applies the batching and instancing matrices to a variable of its own and leaves
 * `transformed` in object space. They are repeated here, or every instance would report the same
 * place in the world.
 */
const WORLD_POSITION = `#include <project_vertex>
vec4 scPosition = vec4( transformed, 1.0 );
#ifdef USE_BATCHING
  scPosition = batchingMatrix * scPosition;
#endif
#ifdef USE_INSTANCING
  scPosition = instanceMatrix * scPosition;
#endif
scWorldPosition = ( modelMatrix * scPosition ).xyz;
`;

const OPAQUE = "#include <opaque_fragment>";
const TONE_MAPPING = "#include <tonemapping_fragment>";

/**
 * Both arguments are GLSL text, not values. The normal is turned from view to world space to match
 * the light and the view vector. Styles answer in display values, and three encodes the output
 * later, so the colour goes back to linear first: 0.5 becomes about 0.214. A negative mode skips
 * the block and keeps the material's own lighting.
 */
const styleStep = (light: string, environment: string) => `
if ( sc_styleMode >= 0.0 ) {
  vec3 scNormal = transformNormalByInverseViewMatrix( normal, viewMatrix );
  vec3 scColor = scShade( diffuseColor.rgb, scNormal, cameraPosition - scWorldPosition, ${light} );
  outgoingLight = scToLinear( clamp( scColor${environment}, 0.0, 1.0 ) );
}
${OPAQUE}`;

type Shader = Pick<
  WebGLProgramParametersWithUniforms,
  "vertexShader" | "fragmentShader" | "uniforms"
>;

/** Replaces the material's lighting by the active style, which the uniforms choose at every draw. */
export function applyStyleShader(shader: Shader) {
  // Checked before anything is changed, since replace would silently do nothing without the chunk
  // and the style would be missing.
  if (!shader.fragmentShader.includes(OPAQUE)) {
    throw new Error("Character style: unsupported opaque fragment chunk");
  }
  // Looks for text that an earlier compile hook may have added, so that hook must run first. This
  // one declaration stands for the sky, ground and key colours as well. Without it a fixed world
  // direction serves as light, with no tint from the room.
  const hasRoomLight = shader.fragmentShader.includes("uniform vec3 characterKeyDirection;");
  const step = hasRoomLight
    ? styleStep(
        "characterKeyDirection",
        " * scEnvironment( characterSky, characterGround, characterKey )",
      )
    : styleStep("vec3( -0.48, 0.72, 0.5 )", "");
  // Copies references to the `{ value }` objects. Copies of the objects would keep the values of
  // the moment of compiling.
  Object.assign(shader.uniforms, illustrationUniforms);
  shader.vertexShader = `varying vec3 scWorldPosition;\n${shader.vertexShader.replace(
    "#include <project_vertex>",
    WORLD_POSITION,
  )}`;
  // Styled colours bypass tone mapping, which would shift them; the unstyled mode keeps it. The
  // line breaks around the chunk are needed because three resolves an include only at the start of
  // a line.
  shader.fragmentShader = (DECLARATIONS + shader.fragmentShader)
    .replace(OPAQUE, step)
    .replace(TONE_MAPPING, `if ( sc_styleMode < 0.0 ) {\n${TONE_MAPPING}\n}`);
}

/**
 * Dividing by the length of the transformed normal cancels the model's scale: at scale 2 a width
 * of 0.0019 moves the vertex 0.00095 in object space, which is 0.0019 in the world. The two guards
 * prevent division by zero, for an empty normal and for a scale of 0. The push comes before
 * project_vertex, which reads `transformed`.
 */
const PUSH_OUT = `
float scLength = length( objectNormal );
if ( scLength > 0.0 ) {
  vec3 scNormal = objectNormal / scLength;
  transformed += scNormal * sc_outlineWidth / max( length( mat3( modelMatrix ) * scNormal ), 0.0001 );
}
#include <project_vertex>`;

/** Grows the mesh by the outline's width, in world metres, and paints it a dark red-brown. */
export function applyOutlineShader(shader: Shader) {
  // The same object that the settings write to, so the width changes without a compile; at 0 the
  // vertices stay where they are.
  shader.uniforms.sc_outlineWidth = illustrationUniforms.sc_outlineWidth;
  shader.vertexShader = `uniform float sc_outlineWidth;\n${shader.vertexShader.replace(
    "#include <project_vertex>",
    PUSH_OUT,
  )}`;
  // Set just before the chunk that writes the colour out, so it overrides whatever the lighting
  // has computed. The values are linear, and tone mapping is left in place here.
  shader.fragmentShader = shader.fragmentShader.replace(
    OPAQUE,
    `outgoingLight = vec3( 0.0467, 0.0060, 0.0060 );\n${OPAQUE}`,
  );
}
