// A box for a circuit board, with a lid that slides on

// Inner width
width = 60; // [30:120]
// Inner depth
depth = 40; // [20:100]
// Inner height
height = 22; // [10:60]
wall = 2; // [1:0.5:4]

/* [Lid] */
label = "Qiv"; // 12
shown = "open"; // [open:Beside it, closed:On the box]

/* [Hidden] */
corner = 4;
gap = 0.25;
$fn = 48;

box();
beside = [0, depth + 4 * wall + 8, 0];
on_top = [0, 0, height + wall];
translate(shown == "open" ? beside : on_top) lid();

module box() color("SteelBlue") difference() {
  plate(height + wall, 0);
  translate([0, 0, wall]) plate(height + 1, -wall);
  vents();
}

module lid() color("Gold") difference() {
  union() {
    plate(wall, 0);
    if (shown == "open") translate([0, 0, wall]) rim();
    else translate([0, 0, -wall]) rim();
  }
  if (shown == "closed")
    translate([0, 0, wall - 0.6]) engraving();
  else
    translate([0, 0, 0.6]) mirror([0, 0, 1]) engraving();
}

module rim() difference() {
  plate(wall, -wall - gap);
  translate([0, 0, -1]) plate(wall + 2, -2 * wall - gap);
}

module engraving() linear_extrude(1) text(
  label, depth / 4, halign = "center", valign = "center"
);

module vents() {
  end = width / 2 - 8;
  for (x = [-end : 6 : end]) hull() for (z = [0.3, 0.7])
    translate([x, 0, z * height]) rotate([90, 0, 0])
      cylinder(d = 2.5, h = depth * 2, center = true);
}

// A plate with round corners, grown by `by` on each side
module plate(thickness, by) {
  less = 2 * wall - 2 * corner;
  linear_extrude(thickness) offset(corner + by)
    square([width + less, depth + less], center = true);
}
